#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Calls/ActiveHours.h"
#include "LavenaCore/Calls/CallApp.h"
#include "LavenaTranscription/TranscriptionPipeline.h"

#include <algorithm>

namespace lavena {

/// Starts or stops watching for calls, as shouldMonitorCalls() says.
void AppModel::Impl::updateCallMonitor() {
    ++latestPolling; // an earlier polling ends when it sees that it isn't the latest any more
    if (shouldMonitorCalls()) return pollCalls(latestPolling);
    callDetector = CallDetector(callDetector.startDelay, callDetector.endDelay); // forgets the current call
    state.activeCallApp.reset();
    changed(Change::recording);
}

/// Returns whether to watch for calls. Apart from starting recordings, that is needed to end a recording with
/// the call that started it, even if the user has switched automatic recording off since.
bool AppModel::Impl::shouldMonitorCalls() const {
    return state.settings.autoRecord || state.autoRecordingApp;
}

/// Checks every two seconds who uses sound, or less often if the sound server answers slowly.
void AppModel::Impl::pollCalls(int pollingNumber) {
    constexpr double pauseSeconds = 2;
    if (pollingNumber != latestPolling) return;            // another polling has replaced this one
    if (!shouldMonitorCalls()) return updateCallMonitor(); // which stops the polling
    background.run(
        services.audioActivity, [this, pollingNumber, at = services.loop.steadySeconds()](
                                    const std::shared_future<std::vector<AudioClientActivity>>& activities) {
            if (pollingNumber != latestPolling) return;
            processActivities(activities.get(), at);
            background.mailbox->after(pauseSeconds, [this, pollingNumber] { pollCalls(pollingNumber); });
        });
}

void AppModel::Impl::processActivities(std::vector<AudioClientActivity> activities, double atSeconds) {
    const LavenaSettings& settings = state.settings;
    // Programs that use the microphone for the first time are added to the settings. There, the user chooses
    // the programs whose calls are recorded automatically, the `autoApps`.
    std::set<std::string> knownApps(settings.hiddenApps.begin(), settings.hiddenApps.end());
    for (const DiscoveredApp& app : settings.discoveredApps) knownApps.insert(app.bundleID);
    if (const auto newApps = callDiscovery.update(activities, knownApps); !newApps.empty())
        model.update([&](LavenaSettings& changed) {
            for (const DiscoveredApp& app : newApps) {
                changed.discoveredApps.push_back(app);
                if (changed.autoNewApps) changed.autoApps.push_back(app.bundleID);
            }
        });

    // Some programs run without being installed. Once they were seen using the microphone, the user can
    // choose them, too.
    for (const AudioClientActivity& activity : activities) {
        const auto key = CallApp::key(activity);
        if (!key || !activity.input || !CallApp::app(*key)) continue;
        const bool isNew = availableCallApps.insert(*key).second;
        if (isNew) changed(Change::settings);
    }

    const std::set<std::string> enabled(settings.autoApps.begin(), settings.autoApps.end());
    // Usually, a call is over when its program neither uses the microphone nor plays sound. But after a call,
    // Firefox plays silence until its page is closed. So five minutes after the last sign of life, playing
    // sound no longer counts. Shorter pauses are normal, for example while everybody reads.
    //
    // A sign of life is that the call uses the microphone or, during a recording, that other people speak.
    constexpr double longestPause = 300;
    if (live)
        callActiveAt = std::max(callActiveAt, atSeconds - live->pipeline->silentSeconds(Speaker::others));
    if (atSeconds - callActiveAt > longestPause)
        for (AudioClientActivity& activity : activities) activity.output = false;
    const auto event = callDetector.update(activities, enabled, atSeconds);
    for (const AudioClientActivity& activity : activities)
        if (activity.input && CallApp::key(activity) == callDetector.activeCall()) callActiveAt = atSeconds;
    if (state.activeCallApp != callDetector.activeCall()) {
        state.activeCallApp = callDetector.activeCall();
        changed(Change::recording);
    }
    using Kind = CallDetector::Event::Kind;
    // If a recording is already running when a call begins, this call won't start one, not even later.
    if (event && event->kind == Kind::started)
        isCallHandled = state.recording.kind != RecordingState::Case::idle;
    if (event && event->kind == Kind::ended) {
        isCallHandled = false;
        if (state.autoRecordingApp == event->appId) model.stopMeeting(StopReason::callEnded);
    }
    if (!isAutomaticStartDue()) return;
    isCallHandled = true;
    model.startMeeting(callDetector.activeCall());
}

/// Returns whether the call in progress should start a recording now. Asked every two seconds, because the
/// speech model may become ready only during the call.
bool AppModel::Impl::isAutomaticStartDue() const {
    return callDetector.activeCall() && !isCallHandled && state.recording.mayStart() &&
           state.settings.autoRecordAllowed(services.loop.now()) && model.permissionsGranted() &&
           state.modelStatus.kind == ModelStatus::Case::ready;
}

void AppModel::rearmAutomaticStart() { impl_->isCallHandled = false; }

// The applications to choose from

void AppModel::Impl::findCallApps() {
    using Identifiers = std::set<std::string>;
    background.run(services.installedCallApps, [this](const std::shared_future<Identifiers>& installed) {
        const std::size_t count = availableCallApps.size();
        for (const std::string& identifier : installed.get())
            if (const CallApp* app = CallApp::match(identifier)) availableCallApps.insert(app->id);
        if (availableCallApps.size() > count) changed(Change::settings);
    });
}

std::vector<CallAppChoice> AppModel::callAppChoices() const {
    std::vector<CallAppChoice> choices;
    for (const CallApp& app : CallApp::all())
        if (impl_->availableCallApps.contains(app.id))
            choices.push_back({.key = app.id, .name = callAppName(app.id), .isBrowser = app.isBrowser});
    for (const DiscoveredApp& app : state().settings.discoveredApps)
        if (!impl_->availableCallApps.contains(app.bundleID)) // otherwise listed above
            choices.push_back({.key = app.bundleID, .name = app.name, .isDiscovered = true});
    return choices;
}

std::string AppModel::callAppName(std::string_view key) const {
    // All browsers are one application here.
    if (const CallApp* app = CallApp::app(key)) return app->isBrowser ? L::browser() : app->name;
    for (const DiscoveredApp& app : state().settings.discoveredApps)
        if (app.bundleID == key) return app.name;
    return std::string(key);
}

void AppModel::hideDiscoveredApp(std::string_view key) {
    update([key](LavenaSettings& settings) {
        std::erase_if(settings.discoveredApps,
                      [key](const DiscoveredApp& app) { return app.bundleID == key; });
        std::erase(settings.autoApps, key);
        if (std::ranges::find(settings.hiddenApps, key) == settings.hiddenApps.end())
            settings.hiddenApps.emplace_back(key);
    });
}

} // namespace lavena
