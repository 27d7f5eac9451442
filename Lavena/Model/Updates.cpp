#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Support/WebPages.h"
#include "Platform/Desktop/Opener.h"
#include "Platform/System/Files.h"
#include "Platform/System/Host.h"

#include <fmt/format.h>

namespace lavena {

/// Checks for updates once a week if the user wants that. Whether a check is due is looked up every six
/// hours.
void AppModel::Impl::checkForUpdatesWhenDue() {
    if (state.settings.onboardingDone && state.settings.updateCheckDue(services.loop.now()))
        model.checkForUpdates(/*manual=*/false);
    background.mailbox->after(6 * 3600, [this] { checkForUpdatesWhenDue(); });
}

void AppModel::checkForUpdates(bool manual) {
    using Case = UpdateState::Case;
    using Result = UpdateCheckResult;
    Impl& impl = *impl_;
    if (state().updateState.kind == Case::checking) return;
    impl.setUpdateState({Case::checking});
    impl.background.run(
        [transport = impl.services.updateTransport] {
            return UpdateChecker(UpdateChecker::defaultFeed(), transport).check(LAVENA_VERSION);
        },
        [this, &impl, manual](const std::shared_future<Result>& answer) {
            Result result;
            try {
                result = answer.get();
            } catch (const std::exception&) {
                // An automatic check is repeated later.
                return impl.setUpdateState({manual ? Case::failed : Case::idle});
            }
            update([&](LavenaSettings& settings) { settings.lastUpdateCheck = impl.services.loop.now(); });
            if (result.kind == Result::Case::upToDate) return impl.setUpdateState({Case::upToDate});
            // The minimum system version is ignored, because it is one of macOS.
            impl.setUpdateState({Case::available, result.info});
            if (!manual)
                impl.notifier.post(L::updateAvailableTitle(result.info.version), L::updateAvailableBody());
        });
}

void AppModel::Impl::setUpdateState(UpdateState update) {
    state.updateState = std::move(update);
    changed(Change::update);
}

// The report for support

namespace {

std::string describe(const ModelStatus& status) {
    switch (status.kind) {
    case ModelStatus::Case::missing:
        return "missing";
    case ModelStatus::Case::downloading:
        return fmt::format("downloading {}%", int(status.fraction * 100));
    case ModelStatus::Case::downloaded:
        return "downloaded";
    case ModelStatus::Case::loading:
        return "loading";
    case ModelStatus::Case::ready:
        return "ready";
    case ModelStatus::Case::failed:
        break;
    }
    return "failed";
}

std::string describe(PermissionState permission) {
    switch (permission) {
    case PermissionState::granted:
        return "granted";
    case PermissionState::denied:
        return "denied";
    case PermissionState::notDetermined:
        break;
    }
    return "not asked";
}

} // namespace

DiagnosticsInfo AppModel::diagnostics() const {
    const LavenaSettings& settings = state().settings;
    const std::string machine = platform::host::machineModel();
    return {
        .appVersion = LAVENA_VERSION,
        .build = "dev",                        // Lavena has versions, but no build numbers
        .macOS = platform::host::systemName(), // the operating system, whichever it is
        .hardware = machine.empty() ? "unknown" : machine,
        .speechModel = settings.speechModel,
        .modelStatus = describe(state().modelStatus),
        .language = settings.language,
        .microphone = describe(state().microphone),
        .systemAudio = describe(state().screenRecording), // the permission for other programs' sound
        .autoRecord = settings.autoRecord,
        .autoAppsCount = int(settings.autoApps.size()),
        .identifySpeakers = settings.identifySpeakers,
        .chatEngine = std::string(rawValue(settings.engine())),
        .hasAPIKey = state().hasAPIKey,
        .lastError = impl_->lastError,
    };
}

void AppModel::openThirdPartyNotices() {
    impl_->showOnDesktop(
        [notices = impl_->services.resources / "ThirdPartyNotices.txt"](platform::Opener& opener) {
            platform::files::exists(notices) ? opener.open(notices) : opener.openLink(WebPages::product());
        });
}

} // namespace lavena
