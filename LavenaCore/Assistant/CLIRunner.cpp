#include "LavenaCore/Assistant/CLIRunner.h"

#include "LavenaCore/Assistant/CLILocator.h"
#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/LineSplitter.h"
#include "Platform/Net/Http.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena::CLIRunner {

namespace {

constexpr std::size_t keptErrorBytes = 8192;
/// How long to wait for the end of the output once the program has ended: a process that it started may keep
/// it open for ever.
constexpr double drainSeconds = 5;

/// An empty working folder: programs that look for a project find nothing in it, nor in the folders above. In
/// /tmp, another user's ".env" could make them send the question to any server. What they store about the
/// meeting is removed with it.
struct WorkFolder {
    const platform::Path path = platform::folders::runtime() / ("lavena-chat-" + platform::uuid());

    WorkFolder() { platform::files::createFolder(path); }
    WorkFolder(const WorkFolder&) = delete;
    ~WorkFolder() {
        std::error_code ignored; // what can't be removed now is cleared by the system later
        std::filesystem::remove_all(path, ignored);
        removeConversations(path);
    }
};

/// Returns the login shell's PATH. If the program was found elsewhere, see CLILocator::find(), its own folder
/// comes first: it may need the Node that is installed there, if the system's is too old.
std::string pathFor(const platform::Path& executable) {
    const std::string folder = executable.parent_path(), path = CLILocator::shellPath();
    const bool isOnPath = (":" + path + ":").find(":" + folder + ":") != path.npos;
    return isOnPath ? path : folder + ":" + path;
}

} // namespace

void run(const platform::Path& executable, const CLIProgram& program, std::string_view input,
         const std::optional<std::string>& path, const std::function<void(std::string_view)>& onLine) {
    auto environment = program.environment;
    environment.merge(platform::environment::all());
    environment["PATH"] = path ? *path : pathFor(executable) + ":" + environment["PATH"];
    environment["NO_COLOR"] = "1";
    environment.merge(platform::proxyVariables());
    // Node programs trust only the certificate authorities that they bring along, not a company's own that
    // the system knows.
    environment.emplace("NODE_EXTRA_CA_CERTS", "/etc/ssl/certs/ca-certificates.crt");
    platform::checkCancellation();
    const WorkFolder folder;
    environment["TMPDIR"] = folder.path; // failure reports contain the whole question
    for (const auto& [name, text] : program.files) {
        platform::files::createFolder((folder.path / name).parent_path());
        platform::files::write(folder.path / name, text);
    }

    LineSplitter lines("\n", onLine);
    const platform::RunOptions limits{.drainSeconds = drainSeconds,
                                      .onOutput = [&](std::string_view bytes) { lines.append(bytes); },
                                      .keptErrorBytes = keptErrorBytes};
    const auto result =
        platform::run({executable, program.arguments, std::move(environment), folder.path}, input, limits);
    lines.flush();
    if (const int status = result.exit.signal ? result.exit.signal : result.exit.code; status != 0) {
        const std::string text = platform::utf8::repaired(result.errors);
        throw CLIRunError::failed(
            status, std::string(platform::text::trimmed(text, platform::text::Space::blanksAndBreaks)));
    }
}

} // namespace lavena::CLIRunner
