#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"

#include <algorithm>

namespace lavena {

void AppModel::update(const std::function<void(LavenaSettings&)>& change) {
    Impl& impl = *impl_;
    LavenaSettings settings = state().settings;
    change(settings);
    if (settings == state().settings) return;
    std::swap(impl.state.settings, settings);
    const LavenaSettings &now = state().settings, &before = settings;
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
        ++impl.preparation; // the running one no longer counts
        impl.isPreparing = false;
        impl.findModel();
    }
}

void AppModel::finishOnboarding(bool autoRecord, std::string language, bool checkUpdates) {
    const std::vector<CallAppChoice> apps = callAppChoices();
    update([&](LavenaSettings& settings) {
        settings.autoRecord = autoRecord;
        // Browsers count only if chosen. If nothing else is installed, choose them, or no call is noticed.
        if (std::ranges::all_of(apps, &CallAppChoice::isBrowser)) {
            std::erase(settings.autoApps, "browser");
            settings.autoApps.emplace_back("browser");
        }
        settings.language = std::move(language);
        settings.checkUpdatesAutomatically = checkUpdates;
        settings.onboardingDone = true;
    });
    hideOnboarding();
    if (checkUpdates) checkForUpdates(false);
}

void AppModel::hideOnboarding() {
    impl_->state.showOnboarding = false;
    impl_->changed(Change::onboarding);
}

} // namespace lavena
