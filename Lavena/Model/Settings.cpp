#include "Lavena/Model/Jobs.h"
#include "Lavena/Texts/L.h"

#include <algorithm>

namespace lavena {

void AppModel::update(const std::function<void(LavenaSettings&)>& change) {
    Jobs& jobs = *jobs_;
    LavenaSettings settings = state().settings;
    change(settings);
    if (settings == state().settings) return;
    std::swap(jobs.state.settings, settings);
    const LavenaSettings &now = state().settings, &before = settings;
    jobs.changed(Change::settings);

    jobs.background.run(
        jobs.dataWork, [store = jobs.settingsStore, now] { store->save(now); },
        [this](const std::shared_future<void>& result) {
            try {
                result.get();
            } catch (const std::exception& failure) {
                showError(L::settingsFailed(L::describe(failure)));
            }
        });
    jobs.transcriber->update(jobs.transcriberSettings());
    if (now.autoRecord != before.autoRecord) jobs.updateCallMonitor();
    if (now.speechModel != before.speechModel) {
        ++jobs.preparation; // the running one no longer counts
        jobs.isPreparing = false;
        jobs.findModel();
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
    jobs_->state.showOnboarding = false;
    jobs_->changed(Change::onboarding);
}

} // namespace lavena
