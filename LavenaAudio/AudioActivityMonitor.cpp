#include "LavenaAudio/AudioActivityMonitor.h"

#include "LavenaCore/Calls/CallApp.h"
#include "Platform/Audio/AudioProcesses.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

namespace lavena {

using platform::Application;

namespace {

/// Returns the call application to which a program of this name belongs. Ignores case.
std::optional<Application> findCallApplication(const std::string& program) {
    const std::string name = platform::text::lowercased(program);
    for (const CallApp& app : CallApp::all())
        for (const CallApp::Program& each : app.programs)
            if (std::ranges::find(each.linuxNames, name) != each.linuxNames.end())
                return Application{each.bundlePrefix, each.name.empty() ? app.name : each.name};
    // Lavena itself is recognised, too, so that its own recording never counts as a call.
    if (name == "lavena" || name == "lavena-cli") return Application{"local.lavena.Lavena", "Lavena"};
    return std::nullopt;
}

/// Returns the application's name without invisible formatting characters. If nothing is left of it, returns
/// the application's identifier.
std::string displayName(const Application& application) {
    std::u32string name = platform::utf8::codePoints(application.name);
    std::erase_if(name, [](char32_t codePoint) {
        return platform::codepoints::category(codePoint) == platform::codepoints::Category::format;
    });
    const std::string text = platform::utf8::fromCodePoints(name);
    const auto trimmed = platform::text::trimmed(text, platform::text::Space::blanks);
    return trimmed.empty() ? application.identifier : std::string(trimmed);
}

} // namespace

std::vector<AudioClientActivity> AudioActivityMonitor::snapshot() {
    // Finding the application of a process means reading many files. So the result is kept for as long as the
    // process uses sound.
    using Applications = std::map<std::int32_t, std::optional<Application>>;
    static std::mutex mutex;
    static Applications previousApplications;

    std::lock_guard lock(mutex);
    Applications applications;
    std::vector<AudioClientActivity> activities;
    for (const platform::AudioProcess& process : platform::audioProcesses(findCallApplication)) {
        AudioClientActivity activity{.bundleID = process.identifier,
                                     .appBundleID = {},
                                     .appName = {},
                                     .pid = process.pid,
                                     .input = process.input,
                                     .output = process.output};
        // The process may be only a helper, such as a browser's sound service. So find its application, too.
        if (process.pid) {
            const auto previous = previousApplications.find(*process.pid);
            const auto application = previous != previousApplications.end()
                                         ? previous->second
                                         : platform::applicationOfProcess(*process.pid, findCallApplication);
            if (application) {
                activity.appBundleID = application->identifier;
                activity.appName = displayName(*application);
            }
            applications.emplace(*process.pid, application);
        }
        activities.push_back(std::move(activity));
    }
    previousApplications = std::move(applications);
    return activities;
}

std::set<std::string> AudioActivityMonitor::installedApplications() {
    return platform::installedApplications(findCallApplication);
}

} // namespace lavena
