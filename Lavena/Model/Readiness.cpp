#include "Lavena/Model/Jobs.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Settings/ModelLocator.h"
#include "Platform/Desktop/Opener.h"
#include "Platform/Desktop/SingleInstance.h"

#include <algorithm>

namespace lavena {

using Phase = WhisperTranscriber::Phase;

void AppModel::refreshReadiness() {
    Jobs& jobs = *jobs_;
    const auto status = jobs.state.modelStatus.kind;
    if (status == ModelStatus::Case::missing || status == ModelStatus::Case::downloaded) jobs.findModel();
    jobs.state.loginItem = jobs.loginItem.state();
    jobs.readKeyring();
    jobs.findCallApps();
    jobs.changed(Change::readiness);
}

bool AppModel::permissionsGranted() const {
    return state().microphone == PermissionState::granted &&
           state().screenRecording == PermissionState::granted;
}

bool AppModel::needsSetup() const {
    const auto status = state().modelStatus.kind;
    return !permissionsGranted() || status == ModelStatus::Case::missing ||
           status == ModelStatus::Case::failed;
}

std::optional<StartBlocker> AppModel::startBlocker() const {
    if (!permissionsGranted()) return StartBlocker::permissions;
    switch (state().modelStatus.kind) {
    case ModelStatus::Case::missing:
        return StartBlocker::modelMissing;
    case ModelStatus::Case::downloaded:
        return jobs_->isPreparing ? StartBlocker::modelPreparing : StartBlocker::modelNotPrepared;
    case ModelStatus::Case::downloading:
    case ModelStatus::Case::loading:
        return StartBlocker::modelPreparing;
    case ModelStatus::Case::failed:
        return StartBlocker::modelFailed;
    case ModelStatus::Case::ready:
        break;
    }
    return std::nullopt;
}

// Permissions

void AppModel::requestMicrophone() { jobs_->requestMicrophone(); }

void AppModel::Jobs::requestMicrophone(const std::function<void()>& then) {
    request(services.requestMicrophone, state.microphone, then);
}

void AppModel::requestScreenRecording() {
    jobs_->request(jobs_->services.requestScreenRecording, jobs_->state.screenRecording);
}

void AppModel::Jobs::request(const std::function<PermissionState()>& ask, PermissionState& permission,
                             const std::function<void()>& then) {
    background.run(ask, [this, &permission, then](const std::shared_future<PermissionState>& answer) {
        permission = answer.get();
        changed(Change::readiness);
        if (then) then();
    });
}

void AppModel::grantNextPermission() {
    refreshReadiness();
    if (state().microphone != PermissionState::granted)
        requestMicrophone();
    else if (state().screenRecording != PermissionState::granted)
        requestScreenRecording();
}

// The desktop

void AppModel::Jobs::readKeyring() {
    background.run(keyringWork,
                   background.expendable([keychain = keychain] { return keychain.hasStoredAPIKey(); }),
                   [this](const std::shared_future<bool>& hasKey) { setHasAPIKey(hasKey.get()); });
}

void AppModel::Jobs::setHasAPIKey(bool hasKey) {
    isKeyringRead = true;
    state.hasAPIKey = hasKey;
    changed(Change::readiness);
}

void AppModel::setAPIKey(std::string key, std::function<void(bool)> done) {
    struct Result {
        bool isDone, hasKey;
    };
    Jobs& jobs = *jobs_;
    jobs.background.run(
        jobs.keyringWork,
        [keychain = jobs.keychain, key = std::move(key),
         hasKey =
             jobs.background.expendable([keychain = jobs.keychain] { return keychain.hasStoredAPIKey(); })] {
            const bool isDone = keychain.setAPIKey(key);
            return Result{isDone, hasKey()};
        },
        [&jobs, done = std::move(done)](const std::shared_future<Result>& result) {
            const auto [isDone, hasKey] = result.get();
            jobs.setHasAPIKey(hasKey);
            if (isDone)
                for (const Text& failure : {L::keychainFailed, L::keyRemovalFailed}) jobs.takeBack(failure());
            if (done) done(isDone);
        });
}

void AppModel::setLaunchAtLogin(bool on) {
    try {
        jobs_->loginItem.set(on);
    } catch (const std::exception& failure) {
        showError(L::loginItemFailed(L::describe(failure)));
    }
    jobs_->state.loginItem = jobs_->loginItem.state();
    jobs_->changed(Change::readiness);
}

void AppModel::relaunch() {
    if (platform::relaunch::isPossible())
        jobs_->services.relaunch();
    else
        showError(L::relaunchFailed());
}

/// Asks the desktop to open or show something.
void AppModel::Jobs::open(std::function<void(platform::Opener&)> request) {
    background.run([opener = services.opener, request = std::move(request)] { request(*opener); },
                   [this](const std::shared_future<void>& result) {
                       try {
                           result.get();
                       } catch (const std::exception& failure) {
                           model.showError(L::describe(failure));
                       }
                   });
}

void AppModel::openLink(std::string address) {
    jobs_->open([address = std::move(address)](platform::Opener& opener) { opener.openLink(address); });
}

// The speech model

WhisperTranscriber::Settings AppModel::Jobs::transcriberSettings() const {
    WhisperTranscriber::Settings settings(state.settings, ModelLocator::downloadBase(services.databasePath));
    settings.bundledBase = services.resources;
    return settings;
}

void AppModel::Jobs::findModel() {
    const bool isThere = WhisperTranscriber::isDownloaded(transcriberSettings());
    state.modelStatus = {isThere ? ModelStatus::Case::downloaded : ModelStatus::Case::missing};
    changed(Change::readiness);
}

void AppModel::prepareModel() {
    Jobs& jobs = *jobs_;
    if (std::exchange(jobs.isPreparing, true)) return;
    const int number = ++jobs.preparation;
    jobs.changed(Change::readiness);
    if (state().modelStatus.kind == ModelStatus::Case::failed)
        jobs.setModelStatus(number, {ModelStatus::Case::missing});

    const auto onPhase = jobs.background.mailbox->receiver([&jobs, number](const Phase& phase) {
        const double fraction = std::clamp(phase.fraction, 0.0, 1.0);
        switch (phase.kind) {
        case Phase::Kind::downloading:
            return jobs.setModelStatus(number, {ModelStatus::Case::downloading, fraction});
        case Phase::Kind::loading:
            return jobs.setModelStatus(number, {ModelStatus::Case::loading});
        case Phase::Kind::ready:
            return jobs.setModelStatus(number, {ModelStatus::Case::ready});
        }
    });
    jobs.background.run(
        [transcriber = jobs.transcriber, onPhase] { transcriber->prepare(onPhase); },
        [&jobs, number](const std::shared_future<void>& result) {
            if (number == jobs.preparation) jobs.isPreparing = false;
            try {
                result.get();
                jobs.setModelStatus(number, {ModelStatus::Case::ready});
            } catch (const std::exception& failure) {
                jobs.setModelStatus(number, {ModelStatus::Case::failed, 0, L::describe(failure)});
            }
        });
}

/// Ignores earlier preparations: the user may have chosen another model since.
void AppModel::Jobs::setModelStatus(int ofPreparation, ModelStatus status) {
    if (ofPreparation != preparation || state.modelStatus == status) return;
    state.modelStatus = std::move(status);
    changed(Change::readiness);
    // Not earlier: while the user clicks to get the model, nothing must move under the pointer.
    if (state.modelStatus.kind != ModelStatus::Case::ready) return;
    using enum StartBlocker;
    for (const StartBlocker reason : {modelMissing, modelNotPrepared, modelPreparing, modelFailed})
        takeBack(L::blocked(reason));
}

} // namespace lavena
