#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Settings/ModelLocator.h"
#include "Platform/Desktop/Opener.h"
#include "Platform/Desktop/SingleInstance.h"

#include <algorithm>

namespace lavena {

using Phase = WhisperTranscriber::Phase;

void AppModel::refreshReadiness() {
    Impl& impl = *impl_;
    const auto status = impl.state.modelStatus.kind;
    if (status == ModelStatus::Case::missing || status == ModelStatus::Case::downloaded) impl.findModel();
    impl.state.loginItem = impl.loginItem.state();
    impl.readKeyring();
    impl.findCallApps();
    impl.changed(Change::readiness);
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
        return impl_->isPreparing ? StartBlocker::modelPreparing : StartBlocker::modelNotPrepared;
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

void AppModel::requestMicrophone() { impl_->requestMicrophone(); }

void AppModel::Impl::requestMicrophone(const std::function<void()>& then) {
    request(services.requestMicrophone, state.microphone, then);
}

void AppModel::requestScreenRecording() {
    impl_->request(impl_->services.requestScreenRecording, impl_->state.screenRecording);
}

void AppModel::Impl::request(const std::function<PermissionState()>& ask, PermissionState& permission,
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

void AppModel::Impl::readKeyring() {
    background.run(keyringQueue,
                   background.cancellable([keychain = keychain] { return keychain.hasStoredAPIKey(); }),
                   [this](const std::shared_future<bool>& hasKey) { setHasAPIKey(hasKey.get()); });
}

void AppModel::Impl::setHasAPIKey(bool hasKey) {
    isKeyringRead = true;
    state.hasAPIKey = hasKey;
    changed(Change::readiness);
}

void AppModel::setAPIKey(std::string key, std::function<void(bool)> done) {
    struct Result {
        bool isDone, hasKey;
    };
    Impl& impl = *impl_;
    impl.background.run(
        impl.keyringQueue,
        [keychain = impl.keychain, key = std::move(key),
         hasKey =
             impl.background.cancellable([keychain = impl.keychain] { return keychain.hasStoredAPIKey(); })] {
            const bool isDone = keychain.setAPIKey(key);
            return Result{isDone, hasKey()};
        },
        [&impl, done = std::move(done)](const std::shared_future<Result>& result) {
            const auto [isDone, hasKey] = result.get();
            impl.setHasAPIKey(hasKey);
            if (isDone)
                for (const Text& failure : {L::keychainFailed, L::keyRemovalFailed})
                    impl.dismissError(failure());
            if (done) done(isDone);
        });
}

void AppModel::setLaunchAtLogin(bool on) {
    try {
        impl_->loginItem.set(on);
    } catch (const std::exception& failure) {
        showError(L::loginItemFailed(L::describe(failure)));
    }
    impl_->state.loginItem = impl_->loginItem.state();
    impl_->changed(Change::readiness);
}

void AppModel::relaunch() {
    if (platform::relaunch::isPossible())
        impl_->services.relaunch();
    else
        showError(L::relaunchFailed());
}

/// Asks the desktop to open or show something.
void AppModel::Impl::open(std::function<void(platform::Opener&)> request) {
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
    impl_->open([address = std::move(address)](platform::Opener& opener) { opener.openLink(address); });
}

// The speech model

WhisperTranscriber::Settings AppModel::Impl::transcriberSettings() const {
    WhisperTranscriber::Settings settings(state.settings, ModelLocator::downloadBase(services.databasePath));
    settings.bundledBase = services.resources;
    return settings;
}

void AppModel::Impl::findModel() {
    const bool hasModel = WhisperTranscriber::isDownloaded(transcriberSettings());
    state.modelStatus = {hasModel ? ModelStatus::Case::downloaded : ModelStatus::Case::missing};
    changed(Change::readiness);
}

void AppModel::prepareModel() {
    Impl& impl = *impl_;
    if (std::exchange(impl.isPreparing, true)) return;
    const int number = ++impl.preparation;
    impl.changed(Change::readiness);
    if (state().modelStatus.kind == ModelStatus::Case::failed)
        impl.setModelStatus(number, {ModelStatus::Case::missing});

    const auto onPhase = impl.background.mailbox->receiver([&impl, number](const Phase& phase) {
        const double fraction = std::clamp(phase.fraction, 0.0, 1.0);
        switch (phase.kind) {
        case Phase::Kind::downloading:
            return impl.setModelStatus(number, {ModelStatus::Case::downloading, fraction});
        case Phase::Kind::loading:
            return impl.setModelStatus(number, {ModelStatus::Case::loading});
        case Phase::Kind::ready:
            return impl.setModelStatus(number, {ModelStatus::Case::ready});
        }
    });
    impl.background.run(
        [transcriber = impl.transcriber, onPhase] { transcriber->prepare(onPhase); },
        [&impl, number](const std::shared_future<void>& result) {
            if (number == impl.preparation) impl.isPreparing = false;
            try {
                result.get();
                impl.setModelStatus(number, {ModelStatus::Case::ready});
            } catch (const std::exception& failure) {
                impl.setModelStatus(number, {ModelStatus::Case::failed, 0, L::describe(failure)});
            }
        });
}

/// Sets the state of the speech model. Ignores reports from earlier preparations, because the user may have
/// chosen another model since.
void AppModel::Impl::setModelStatus(int preparationNumber, ModelStatus status) {
    if (preparationNumber != preparation || state.modelStatus == status) return;
    state.modelStatus = std::move(status);
    changed(Change::readiness);
    // Now that the model is ready, errors about it no longer apply. They aren't dismissed earlier, because
    // the window's content would move up while the user clicks the button that prepares the model.
    if (state.modelStatus.kind != ModelStatus::Case::ready) return;
    using enum StartBlocker;
    for (const StartBlocker reason : {modelMissing, modelNotPrepared, modelPreparing, modelFailed})
        dismissError(L::blocked(reason));
}

} // namespace lavena
