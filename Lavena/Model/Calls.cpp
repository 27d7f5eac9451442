#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Calls/ActiveHours.h"
#include "LavenaCore/Calls/CallApp.h"
#include "LavenaTranscription/TranscriptionPipeline.h"

#include <algorithm>

namespace lavena {

void AppModel::Impl::updateCallMonitor() {
    ++callMonitor; // stops the previous monitor
    if (shouldMonitorCalls()) return pollCalls(callMonitor);
    callDetector = CallDetector(callDetector.startDelay, callDetector.endDelay);
    state.activeCallApp.reset();
    changed(Change::recording);
}

/// Returns whether to watch for calls. Apart from starting recordings, that is needed to end a recording with
/// the call that started it, even if the user has switched automatic recording off since.
bool AppModel::Impl::shouldMonitorCalls() const {
    return state.settings.autoRecord || state.autoRecordingApp;
}

/// Checks every two seconds who uses sound, or less often if the sound server answers slowly.
void AppModel::Impl::pollCalls(int monitor) {
    constexpr double pauseSeconds = 2;
    if (monitor != callMonitor) return;
    if (!shouldMonitorCalls()) return updateCallMonitor();
    background.run(services.audioActivity,
                   [this, monitor, at = services.loop.steadySeconds()](
                       const std::shared_future<std::vector<AudioClientActivity>>& activities) {
                       if (monitor != callMonitor) return;
                       processActivities(activities.get(), at);
                       background.mailbox->after(pauseSeconds, [this, monitor] { pollCalls(monitor); });
                   });
}

void AppModel::Impl::processActivities(std::vector<AudioClientActivity> activities, double atSeconds) {
    const LavenaSettings& settings = state.settings;
    // Programs that use the microphone for the first time are added to the settings, where the user can
    // choose them.
    std::set<std::string> known(settings.hiddenApps.begin(), settings.hiddenApps.end());
    for (const DiscoveredApp& app : settings.discoveredApps) known.insert(app.bundleID);
    if (const auto found = callDiscovery.update(activities, known); !found.empty())
        model.update([&](LavenaSettings& changed) {
            for (const DiscoveredApp& app : found) {
                changed.discoveredApps.push_back(app);
                if (changed.autoNewApps) changed.autoApps.push_back(app.bundleID);
            }
        });

    // Some programs run without being installed. Once they were seen using the microphone, the user can
    // choose them, too.
    for (const AudioClientActivity& activity : activities)
        if (const auto key = CallApp::key(activity);
            key && activity.input && CallApp::app(*key) && installedApps.insert(*key).second)
            changed(Change::settings);

    const std::set<std::string> enabled(settings.autoApps.begin(), settings.autoApps.end());
    // Usually, a call is over when its program neither uses the microphone nor plays sound. But after a call,
    // Firefox plays silence until its page is closed. So five minutes after the last sign of life, playing
    // sound no longer counts. Shorter pauses are normal, for example while everybody reads.
    //
    // A sign of life is that the call uses the microphone or, during a recording, that the others speak.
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
    // A call that begins during a recording doesn't start another one after it.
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
    background.run(services.installedApplications, [this](const std::shared_future<Identifiers>& installed) {
        const std::size_t count = installedApps.size();
        for (const std::string& identifier : installed.get())
            if (const CallApp* app = CallApp::match(identifier)) installedApps.insert(app->id);
        if (installedApps.size() > count) changed(Change::settings);
    });
}

std::vector<CallAppChoice> AppModel::callAppChoices() const {
    std::vector<CallAppChoice> choices;
    for (const CallApp& app : CallApp::all())
        if (impl_->installedApps.contains(app.id))
            choices.push_back({app.id, callAppName(app.id), app.isBrowser, false});
    for (const DiscoveredApp& app : state().settings.discoveredApps)
        if (!impl_->installedApps.contains(app.bundleID)) // otherwise listed above
            choices.push_back({app.bundleID, app.name, false, true});
    return choices;
}

std::string AppModel::callAppName(std::string_view key) const {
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
