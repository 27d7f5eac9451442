#include "LavenaCore/Assistant/CLILocator.h"

#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <cstring>

namespace lavena::CLILocator {

const std::string& shellPath() {
    static const std::string path = readShellPath();
    return path;
}

std::string readShellPath() {
    const std::string defaultPath = "/opt/homebrew/bin:/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin";
    const char* defaultShell = platform::files::exists("/bin/zsh") ? "/bin/zsh" : "/bin/sh";
    platform::ChildOptions shell{platform::environment::get("SHELL").value_or(defaultShell),
                                 {"-lc", R"(printf %s "$PATH")"}};
    shell.input = shell.errors = platform::ChildOptions::Pipe::none;
    try {
        const auto result = platform::run(shell, "", 5); // for at most 5 s
        // Reaching the time limit isn't a failure if the shell itself has ended. A program that its profile
        // started may keep the pipe open long after the shell has answered.
        const bool hung = result.timedOut && result.exit.signal != 0;
        if (hung || result.output.empty() || !platform::utf8::isValid(result.output)) return defaultPath;
        // The profile may print a greeting or clear the screen before the shell prints the PATH. So the PATH
        // begins at the last line that starts with "/", or else at the first "/".
        const auto lastLine = result.output.rfind("\n/");
        const auto start = lastLine != std::string::npos ? lastLine + 1 : result.output.find('/');
        return result.output.substr(start != std::string::npos ? start : 0) + ":" + defaultPath;
    } catch (const platform::LaunchError&) {
        return defaultPath;
    }
}

namespace {

/// Returns the folders of the Node versions that nvm has installed, newest first.
std::vector<platform::Path> nodeFolders() {
    std::vector<platform::Path> folders;
    try {
        folders = platform::files::list(platform::folders::home() / ".nvm/versions/node");
    } catch (const platform::FileError&) {
        // Most users don't have this folder.
    }
    std::ranges::sort(folders, [](const platform::Path& a, const platform::Path& b) {
        return strverscmp(a.c_str(), b.c_str()) > 0;
    });
    return folders;
}

} // namespace

std::optional<platform::Path> find(std::string_view name, std::string_view shellPath) {
    std::vector<platform::Path> folders;
    const auto add = [&folders](std::string_view list) {
        for (const std::string_view folder : platform::text::split(list, ":"))
            if (!folder.empty()) folders.emplace_back(folder);
    };
    add(shellPath);
    for (const char* folder :
         {".local/bin", ".npm-global/bin", ".bun/bin", ".volta/bin", ".local/share/pnpm/bin",
          ".local/share/pnpm", ".local/share/mise/shims", ".local/share/fnm/aliases/default/bin", "bin"})
        folders.push_back(platform::folders::home() / folder);
    folders.insert(folders.end(), {"/opt/homebrew/bin", "/home/linuxbrew/.linuxbrew/bin", "/usr/local/bin"});
    // The version managers of Node, which runs JavaScript programs, add their folder only in interactive
    // shells. This process's own PATH has that folder if Lavena was started from such a shell, but not if it
    // was started from the desktop.
    add(platform::environment::get("PATH").value_or(""));
    for (const platform::Path& node : nodeFolders()) folders.push_back(node / "bin");

    for (const platform::Path& folder : folders)
        if (auto program = folder / name; platform::files::isExecutable(program)) return program;
    return std::nullopt;
}

} // namespace lavena::CLILocator
