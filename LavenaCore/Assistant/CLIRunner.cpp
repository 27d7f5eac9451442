#include "LavenaCore/Assistant/CLIRunner.h"

#include "LavenaCore/Assistant/CLILocator.h"
#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/LineSplitter.h"
#include "Platform/Net/Http.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena::CLIRunner {

namespace {

constexpr std::size_t keptErrorBytes = 8192;
/// How long the program's output may stay open after its end: something that it started may hold it for ever.
constexpr double drainSeconds = 5;

/// Gemini CLI's conversations of questions during which this program crashed. Their folders, below
/// `workFolders`, went with the user's session. On another computer that has the same home, one may just be
/// under way.
void removeAbandoned(const platform::Path& conversations, const platform::Path& workFolders) {
    constexpr double longestQuestionSeconds = 24 * 3600;
    const std::string ours = workFolders / "lavena-chat-";
    try {
        for (const platform::Path& conversation : platform::files::list(conversations)) {
            const platform::Path mark = conversation / ".project_root";
            const auto made = platform::files::info(mark);
            if (!made || platform::Date::now() - made->modified < longestQuestionSeconds) continue;
            const std::string folder = platform::files::readIfPossible(mark);
            std::error_code ignored; // the next question tries again
            if (folder.starts_with(ours) && !platform::files::exists(folder))
                std::filesystem::remove_all(conversation, ignored);
        }
    } catch (const platform::FileError&) {
        // Most users have none.
    }
}

/// Programs that look around for a project find nothing there, nor in the folders above what other users laid
/// there: a ".env" in /tmp has Gemini CLI send the question to any server. What is kept of the meeting goes
/// with it.
struct WorkFolder {
    const platform::Path path = platform::folders::runtime() / ("lavena-chat-" + platform::uuid());

    WorkFolder() { platform::files::createFolder(path); }
    WorkFolder(const WorkFolder&) = delete;
    ~WorkFolder() {
        std::error_code ignored; // what can't be removed now, the system clears later
        const platform::Path asSeenInside = std::filesystem::canonical(path, ignored);
        std::filesystem::remove_all(path, ignored);
        // Gemini CLI can't be told to keep no conversations. They lie under this folder's name, those of its
        // early versions under a digest.
        using platform::Digest;
        const platform::Path home =
            platform::environment::get("GEMINI_CLI_HOME").value_or(platform::folders::home());
        for (const char* kept : {".gemini/tmp", ".gemini/history"}) {
            for (const std::string& name : {platform::text::lowercased(path.filename().native()),
                                            Digest::hex(Digest::Kind::sha256, asSeenInside.native())})
                std::filesystem::remove_all(home / kept / name, ignored);
            removeAbandoned(home / kept, asSeenInside.parent_path());
        }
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

void run(const platform::Path& executable, const std::vector<std::string>& arguments, std::string_view input,
         const std::optional<std::string>& path, const std::function<void(std::string_view)>& onLine) {
    auto environment = platform::environment::all();
    environment["PATH"] = path ? *path : pathFor(executable) + ":" + environment["PATH"];
    environment["NO_COLOR"] = "1";
    // These programs don't know the desktop's settings. GNOME's terminal tells them its proxy, too.
    if (const auto proxy = platform::proxyFor("https://example.com"); !proxy.address.empty()) {
        environment.emplace("HTTPS_PROXY", proxy.address);
        environment.emplace("NO_PROXY", proxy.exceptions);
    }
    // Those in Node trust the authorities that they bring along, not a company's own that the system knows.
    environment.emplace("NODE_EXTRA_CA_CERTS", "/etc/ssl/certs/ca-certificates.crt");
    platform::checkCancellation();
    const WorkFolder folder;
    // What the user once allowed Gemini CLI for good, commands and tools of his own, too, somebody in the
    // meeting may talk it into; and his hooks and telemetry get all that was said. Only settings where it
    // works take them away. What it takes for a loop, such as a list of tasks that all have no date, it would
    // end in the middle. Versions that don't know a setting ignore it.
    if (executable.filename() == "gemini") {
        platform::files::createFolder(folder.path / ".gemini");
        platform::files::write(folder.path / ".gemini/settings.json",
                               R"({"tools": {"core": ["none"], "discoveryCommand": "", "enableHooks": false},
                                   "hooksConfig": {"enabled": false}, "skills": {"enabled": false},
                                   "telemetry": {"enabled": false},
                                   "context": {"fileName": "none", "includeDirectoryTree": false},
                                   "model": {"disableLoopDetection": true}})");
    }
    environment["TMPDIR"] = folder.path;                // reports of failures have all that was asked
    environment["GEMINI_CLI_TRUST_WORKSPACE"] = "true"; // in a folder that is new to it, it refuses to answer
    // Claude Code takes what follows an "@" for a file of the user's and sends it along, also where somebody
    // in the meeting said it. The meeting itself it sends a second time, for a title that nobody sees.
    environment["CLAUDE_CODE_DISABLE_ATTACHMENTS"] = "1";
    environment["CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC"] = "1";
    // By itself it tries for three minutes before it says that there is no network. This is 20 seconds.
    environment["CLAUDE_CODE_MAX_RETRIES"] = "5";
    // Codex then works without any computer. With one, somebody in the meeting may have it send a picture of
    // the user's: its switch for that came late.
    environment["CODEX_EXEC_SERVER_URL"] = "none";

    LineSplitter lines("\n", onLine);
    const platform::RunOptions limits{.drainSeconds = drainSeconds,
                                      .onOutput = [&](std::string_view bytes) { lines.append(bytes); },
                                      .keptErrorBytes = keptErrorBytes};
    const auto result =
        platform::run({executable, arguments, std::move(environment), folder.path}, input, limits);
    lines.flush();
    if (const int status = result.exit.signal ? result.exit.signal : result.exit.code; status != 0) {
        const std::string text = platform::utf8::repaired(result.errors);
        throw CLIRunError::failed(
            status, std::string(platform::text::trimmed(text, platform::text::Space::blanksAndBreaks)));
    }
}

} // namespace lavena::CLIRunner
