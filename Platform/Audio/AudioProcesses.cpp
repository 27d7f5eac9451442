#include "Platform/Audio/AudioProcesses.h"

#include "Platform/Audio/SoundServer.h"
#include "Platform/System/Files.h"

#include <algorithm>
#include <charconv>
#include <mutex>
#include <set>
#include <sstream>

namespace platform {

namespace {

bool runs(std::int32_t pid, const std::string& executable) {
    // If a process hides its path, only the first 15 bytes of its name are known.
    const auto name = executableOfProcess(pid).filename().string();
    return name == executable || (name.size() == 15 && executable.starts_with(name));
}

/// Returns the process ID inside the innermost sandbox, or 0 if the process has ended.
std::int32_t innermostPid(const Path& process) {
    std::int32_t number = 0;
    std::istringstream lines(files::readIfPossible(process / "status"));
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with("NSpid:")) continue;
        const auto last = line.substr(line.find_last_of(" \t") + 1);
        std::from_chars(last.data(), last.data() + last.size(), number);
    }
    return number;
}

/// Returns the process ID of a program, or nullopt if it can't be found. A program in a sandbox reports the
/// ID that it has there. Outside the sandbox, that ID belongs to another process or to none.
std::optional<std::int32_t> pidOf(const SoundServer::Program& program) {
    if (!program.pid || program.executable.empty() || runs(*program.pid, program.executable))
        return program.pid;
    for (const auto& process : std::filesystem::directory_iterator("/proc")) {
        std::int32_t pid = 0;
        const auto name = process.path().filename().string();
        std::from_chars(name.data(), name.data() + name.size(), pid);
        if (pid > 0 && runs(pid, program.executable) && innermostPid(process) == *program.pid) return pid;
    }
    return std::nullopt;
}

std::string identifierOf(const SoundServer::Program& program, const ApplicationLookup& lookUp) {
    for (const auto& name : {program.identifier, program.executable}) {
        if (const auto application = lookUp(name)) return application->identifier;
    }
    return program.identifier.empty() ? program.executable : program.identifier;
}

/// What a client of the sound server is doing.
struct Usage {
    bool input = false, output = false;
};

std::map<std::uint32_t, Usage> usageByClient(SoundServer& server) {
    std::set<std::uint32_t> microphones;
    for (const auto& microphone : server.microphones()) microphones.insert(microphone.index);
    std::map<std::uint32_t, Usage> uses;
    server.each<pa_source_output_info>(
        pa_context_get_source_output_info_list, [&](const pa_source_output_info& stream) {
            uses[stream.client].input |=
                !stream.corked && !SoundServer::isLevelMeter(stream) && microphones.contains(stream.source);
        });
    server.each<pa_sink_input_info>(
        pa_context_get_sink_input_info_list,
        [&](const pa_sink_input_info& stream) { uses[stream.client].output |= !stream.corked; });
    return uses;
}

} // namespace

std::vector<AudioProcess> audioProcesses(const ApplicationLookup& lookUp) {
    static std::mutex mutex;
    static ReconnectingSoundServer connection; // kept open, as this function is called every few seconds
    std::lock_guard lock(mutex);
    const auto server = connection.get();
    if (!server) return {}; // without a server, nobody uses audio

    const auto programs = server->programs();
    std::vector<AudioProcess> processes;
    for (const auto& [client, use] : usageByClient(*server)) {
        const auto program = programs.find(client);
        if (program == programs.end()) continue; // a stream of the sound server itself
        const AudioProcess found{pidOf(program->second), identifierOf(program->second, lookUp), use.input,
                                 use.output};
        const auto same = std::find_if(processes.begin(), processes.end(), [&](const auto& process) {
            return found.pid && process.pid == found.pid;
        });
        if (same == processes.end()) {
            processes.push_back(found);
        } else { // a process may connect several times
            same->input |= found.input;
            same->output |= found.output;
        }
    }
    std::stable_sort(processes.begin(), processes.end(),
                     [](const auto& a, const auto& b) { return a.pid < b.pid; });
    return processes;
}

} // namespace platform
