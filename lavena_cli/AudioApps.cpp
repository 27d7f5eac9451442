#include "lavena_cli/AudioApps.h"

#include "LavenaAudio/AudioActivityMonitor.h"
#include "LavenaCore/Calls/CallApp.h"
#include "LavenaCore/Calls/CallDetector.h"
#include "Platform/System/Date.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/WhiteSpace.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/Session.h"

#include <fmt/format.h>

#include <set>

namespace lavena::cli {

namespace {

/// Returns the application to which call detection assigns a process, ready to print.
std::string classification(const AudioClientActivity& activity) {
    const auto key = CallApp::key(activity);
    if (!key) return "  (pomijana)";
    const CallApp* app = CallApp::app(*key);
    return fmt::format(" → {} [{}]", app ? app->name : activity.appName.value_or(*key), *key);
}

std::string description(const CallDetector::Event& event) {
    const bool hasStarted = event.kind == CallDetector::Event::Kind::started;
    return fmt::format("{}(appId: \"{}\")", hasStarted ? "started" : "ended", event.appId);
}

/// Prints which programs use sound, now and whenever that changes, and every call that begins or ends. Runs
/// until the user stops it or nobody reads the output any more.
void watch() {
    constexpr double startDelay = 3, endDelay = 10; // seconds, as in the application
    CallDetector detector(startDelay, endDelay);
    std::set<std::string> watchedApps; // all of them, whichever the user has chosen in the settings
    for (const CallApp& app : CallApp::all()) watchedApps.insert(app.id);
    std::string previous;
    while (!platform::streams::isOutputPipeBroken()) {
        const auto activities = AudioActivityMonitor::snapshot();
        for (const AudioClientActivity& activity : activities)
            if (auto key = CallApp::key(activity)) watchedApps.insert(std::move(*key));
        const std::string time = platform::calendar::iso8601Utc(platform::Date::now());
        std::string changes;
        if (const std::string listing = describe(activities); listing != previous) {
            changes += fmt::format("[{}]\n{}\n", time, listing);
            previous = listing;
        }
        if (const auto event = detector.update(activities, watchedApps, platform::clocks::steadySeconds()))
            changes += fmt::format("[{}] zdarzenie: {}\n", time, description(*event));
        platform::streams::writeOutput(changes);
        platform::sleepSeconds(2);
    }
}

} // namespace

std::string describe(const std::vector<AudioClientActivity>& activities) {
    const auto yesOrNo = [](bool isTrue) { return isTrue ? "tak" : "nie"; };
    std::vector<std::string> lines;
    for (const AudioClientActivity& activity : activities) {
        if (!activity.input && !activity.output) continue;
        lines.push_back(fmt::format(
            "{}{}  mikrofon={} dźwięk={}{}", activity.pid ? fmt::format("pid {}  ", *activity.pid) : "",
            activity.bundleID.empty() ? "?" : activity.bundleID, yesOrNo(activity.input),
            yesOrNo(activity.output), classification(activity)));
    }
    if (lines.empty()) return "(żadna aplikacja nie używa teraz mikrofonu ani nie odtwarza dźwięku)";
    return platform::text::joined(lines, "\n");
}

void audioApps(Session& session) {
    const bool watches = session.arguments.flag("--watch");
    session.arguments.rejectRemaining();
    if (watches) return watch();
    platform::streams::writeOutput(describe(AudioActivityMonitor::snapshot()) + "\n");
}

} // namespace lavena::cli
