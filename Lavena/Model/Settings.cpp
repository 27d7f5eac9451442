#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"

#include <algorithm>

namespace lavena {

void AppModel::update(const std::function<void(LavenaSettings&)>& change) {
    Impl& impl = *impl_;
    LavenaSettings changed = state().settings;
    change(changed);
    if (changed == state().settings) return;
    const LavenaSettings before = std::exchange(impl.state.settings, std::move(changed));
    const LavenaSettings& now = state().settings;
    impl.changed(Change::settings);

    impl.background.run(
        impl.dataQueue, [store = impl.settingsStore, now] { store->save(now); },
        [this](const std::shared_future<void>& result) {
            try {
                result.get();
            } catch (const std::exception& failure) {
                showError(L::settingsFailed(L::describe(failure)));
            }
        });
    impl.transcriber->update(impl.transcriberSettings());
    if (now.autoRecord != before.autoRecord) impl.updateCallMonitor();
    if (now.speechModel != before.speechModel) {
        ++impl.latestPreparation; // a running preparation is no longer the latest, so its reports are ignored
        impl.isPreparing = false;
        impl.findModel();
    }
}

void AppModel::finishOnboarding(bool autoRecord, std::string language, bool checkUpdates) {
    const std::vector<CallAppChoice> apps = callAppChoices();
    update([&](LavenaSettings& settings) {
        settings.autoRecord = autoRecord;
        // Calls in a browser are recorded only if the user has chosen browsers. If no other call application
        // is installed, no call would ever start a recording, so choose browsers for the user.
        if (std::ranges::all_of(apps, &CallAppChoice::isBrowser)) {
            std::erase(settings.autoApps, "browser");
            settings.autoApps.emplace_back("browser");
        }
        settings.language = std::move(language);
        settings.checkUpdatesAutomatically = checkUpdates;
        settings.onboardingDone = true;
    });
    hideOnboarding();
    if (checkUpdates) checkForUpdates(/*manual=*/false);
}

void AppModel::hideOnboarding() {
    impl_->state.showOnboarding = false;
    impl_->changed(Change::onboarding);
}

} // namespace lavena
