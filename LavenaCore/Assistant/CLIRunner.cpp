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

/// A new working folder, which is deleted with everything that the program stores in it. Programs that look
/// for a project find none there.
///
/// The folder isn't in /tmp, because programs also search the folders above their own. In /tmp, another
/// user's ".env" could make them send the question to any server.
struct WorkFolder {
    const platform::Path path = platform::folders::runtime() / ("lavena-chat-" + platform::uuid());

    WorkFolder() { platform::files::createFolder(path); }
    WorkFolder(const WorkFolder&) = delete;
    ~WorkFolder() {
        std::error_code ignored; // the system usually deletes whatever remains when the user logs out
        std::filesystem::remove_all(path, ignored);
        // Gemini CLI also stores its conversations in the user's home folder.
        removeConversations(path);
    }
};

/// Returns the login shell's PATH. If none of its folders contains the program, the program's own folder is
/// put first. The program may need the version of Node that is installed there, because the system's may be
/// too old.
std::string pathFor(const platform::Path& executable) {
    const std::string folder = executable.parent_path(), path = CLILocator::shellPath();
    const bool isOnPath = (":" + path + ":").find(":" + folder + ":") != path.npos;
    return isOnPath ? path : folder + ":" + path;
}

} // namespace

void run(const platform::Path& executable, const CLIProgram& program, std::string_view input,
         const std::optional<std::string>& searchPath, const std::function<void(std::string_view)>& onLine) {
    auto environment = program.environment;
    environment.merge(platform::environment::all());
    environment["PATH"] = searchPath ? *searchPath : pathFor(executable) + ":" + environment["PATH"];
    environment["NO_COLOR"] = "1";
    environment.merge(platform::proxyVariables());
    // Programs that run on Node trust only the certificate authorities that Node brings along. This adds
    // those that the system knows, such as a company's own.
    environment.emplace("NODE_EXTRA_CA_CERTS", "/etc/ssl/certs/ca-certificates.crt");
    platform::checkCancellation();
    const WorkFolder folder;
    // If the program fails, it may write a report with the whole question to TMPDIR. In this folder, the
    // report is deleted with everything else.
    environment["TMPDIR"] = folder.path;
    for (const auto& [name, text] : program.files) {
        platform::files::createFolder((folder.path / name).parent_path());
        platform::files::write(folder.path / name, text);
    }

    LineSplitter lines("\n", onLine);
    const platform::RunOptions options{
        // After the program's end, another process that it has started may keep the output open for ever.
        .maxSecondsAfterEnd = 5,
        .onOutput = [&](std::string_view bytes) { lines.append(bytes); },
        .keptErrorBytes = 8192,
    };
    const auto result = platform::run({.program = executable,
                                       .arguments = program.arguments,
                                       .environment = std::move(environment),
                                       .folder = folder.path},
                                      input, options);
    lines.flush();
    if (const int status = result.exit.signal ? result.exit.signal : result.exit.code; status != 0) {
        const std::string text = platform::utf8::repaired(result.errors);
        throw CLIRunError::failed(
            status, std::string(platform::text::trimmed(text, platform::text::Space::blanksAndBreaks)));
    }
}

} // namespace lavena::CLIRunner
