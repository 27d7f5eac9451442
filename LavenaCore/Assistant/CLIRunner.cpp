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
/// How long the program's output may stay open after its end: something that it started may hold it for ever.
constexpr double drainSeconds = 5;

/// Programs that look around for a project find nothing there, nor in the folders above what other users laid
/// there: a ".env" in /tmp may have them send the question to any server. What is kept of the meeting goes
/// with it.
struct WorkFolder {
    const platform::Path path = platform::folders::runtime() / ("lavena-chat-" + platform::uuid());

    WorkFolder() { platform::files::createFolder(path); }
    WorkFolder(const WorkFolder&) = delete;
    ~WorkFolder() {
        std::error_code ignored; // what can't be removed now, the system clears later
        std::filesystem::remove_all(path, ignored);
        removeConversations(path);
    }
};

/// The login shell's PATH. A program that was found elsewhere, see CLILocator::find(), may need what lies
/// beside it: the Node that it was installed for, where the system's is too old.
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
    // Those in Node trust the authorities that they bring along, not a company's own that the system knows.
    environment.emplace("NODE_EXTRA_CA_CERTS", "/etc/ssl/certs/ca-certificates.crt");
    platform::checkCancellation();
    const WorkFolder folder;
    environment["TMPDIR"] = folder.path; // reports of failures have all that was asked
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
