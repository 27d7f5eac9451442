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

/// "Screen recording" is the permission to record the sound of other programs.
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
    requestPermission(services.requestMicrophone, state.microphone, then);
}

void AppModel::requestScreenRecording() {
    impl_->requestPermission(impl_->services.requestScreenRecording, impl_->state.screenRecording);
}

void AppModel::Impl::requestPermission(const std::function<PermissionState()>& ask,
                                       PermissionState& permission, const std::function<void()>& then) {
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
        bool hasWorked; ///< whether the key was stored or removed
        bool hasKey;
    };
    Impl& impl = *impl_;
    const auto hasStoredKey =
        impl.background.cancellable([keychain = impl.keychain] { return keychain.hasStoredAPIKey(); });
    impl.background.run(
        impl.keyringQueue,
        [keychain = impl.keychain, key = std::move(key), hasStoredKey] {
            const bool hasWorked = keychain.setAPIKey(key);
            return Result{hasWorked, hasStoredKey()};
        },
        [&impl, done = std::move(done)](const std::shared_future<Result>& result) {
            const auto [hasWorked, hasKey] = result.get();
            impl.setHasAPIKey(hasKey);
            if (hasWorked)
                for (const Text& failure : {L::keychainFailed, L::keyRemovalFailed})
                    impl.dismissError(failure());
            if (done) done(hasWorked);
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

void AppModel::Impl::showOnDesktop(std::function<void(platform::Opener&)> show) {
    background.run([opener = services.opener, show = std::move(show)] { show(*opener); },
                   [this](const std::shared_future<void>& result) {
                       try {
                           result.get();
                       } catch (const std::exception& failure) {
                           model.showError(L::describe(failure));
                       }
                   });
}

void AppModel::openLink(std::string address) {
    impl_->showOnDesktop(
        [address = std::move(address)](platform::Opener& opener) { opener.openLink(address); });
}

// The speech model

WhisperTranscriber::Settings AppModel::Impl::transcriberSettings() const {
    WhisperTranscriber::Settings settings(state.settings, ModelLocator::downloadBase(services.databasePath));
    settings.bundledBase = services.resources; // may hold models shipped with the program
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
    const int preparationNumber = ++impl.latestPreparation;
    impl.changed(Change::readiness);
    if (state().modelStatus.kind == ModelStatus::Case::failed) // the last attempt no longer counts
        impl.setModelStatus(preparationNumber, {ModelStatus::Case::missing});

    const auto onPhase = impl.background.mailbox->receiver([&impl, preparationNumber](const Phase& phase) {
        const double fraction = std::clamp(phase.fraction, 0.0, 1.0);
        switch (phase.kind) {
        case Phase::Kind::downloading:
            return impl.setModelStatus(preparationNumber, {ModelStatus::Case::downloading, fraction});
        case Phase::Kind::loading:
            return impl.setModelStatus(preparationNumber, {ModelStatus::Case::loading});
        case Phase::Kind::ready:
            return impl.setModelStatus(preparationNumber, {ModelStatus::Case::ready});
        }
    });
    impl.background.run([transcriber = impl.transcriber, onPhase] { transcriber->prepare(onPhase); },
                        [&impl, preparationNumber](const std::shared_future<void>& result) {
                            if (preparationNumber == impl.latestPreparation) impl.isPreparing = false;
                            try {
                                result.get();
                                impl.setModelStatus(preparationNumber, {ModelStatus::Case::ready});
                            } catch (const std::exception& failure) {
                                impl.setModelStatus(preparationNumber, {.kind = ModelStatus::Case::failed,
                                                                        .message = L::describe(failure)});
                            }
                        });
}

/// Sets the state of the speech model. Ignores reports from earlier preparations, because the user may have
/// chosen another model since.
void AppModel::Impl::setModelStatus(int preparationNumber, ModelStatus status) {
    if (preparationNumber != latestPreparation || state.modelStatus == status) return;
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
