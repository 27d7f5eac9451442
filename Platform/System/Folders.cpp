#include "Platform/System/Folders.h"

#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::folders {
namespace {

/// Returns the folder in the variable, or the default in the home folder. By the XDG rules, relative values
/// are ignored.
Path fromVariable(const char* name, const char* defaultInHome) {
    if (auto value = environment::get(name); value && value->starts_with('/')) return *value;
    return home() / defaultInHome;
}

} // namespace

Path home() {
    if (auto value = environment::get("HOME"); value && !value->empty()) return *value;
    char buffer[4096];
    passwd entry, *found = nullptr;
    if (getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) == 0 && found && *found->pw_dir)
        return found->pw_dir;
    return "/";
}

Path applicationSupport() { return fromVariable("XDG_DATA_HOME", ".local/share"); }
Path configuration() { return fromVariable("XDG_CONFIG_HOME", ".config"); }
Path caches() { return fromVariable("XDG_CACHE_HOME", ".cache"); }

Path documents() {
    const std::string text = files::readIfPossible(configuration() / "user-dirs.dirs");
    // Lines like XDG_DOCUMENTS_DIR="$HOME/Dokumenty". The last one counts, as in a shell.
    constexpr std::string_view key = "XDG_DOCUMENTS_DIR=\"", homeVariable = "$HOME";
    std::optional<Path> result;
    for (std::string_view rest = text; !rest.empty();) {
        auto line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(rest.size(), line.size() + 1));
        line.remove_prefix(std::min(line.size(), line.find_first_not_of(" \t")));
        if (!line.starts_with(key)) continue;
        line.remove_prefix(key.size());
        bool inHome = line == homeVariable || line.starts_with("$HOME/") || line.starts_with("$HOME\"");
        if (inHome) line.remove_prefix(homeVariable.size());
        std::string value;
        for (std::size_t i = 0; i < line.size() && line[i] != '"'; ++i) {
            if (line[i] == '\\' && i + 1 < line.size()) ++i;
            value += line[i];
        }
        if (inHome)
            result = home().string() + value;
        else if (value.starts_with('/'))
            result = value;
    }
    return result.value_or(home() / "Documents");
}

Path temporary() {
    auto value = environment::get("TMPDIR");
    return value && value->starts_with('/') ? *value : "/tmp";
}

Path runtime() {
    // The variable is missing under cron and "sudo -u". After "su", it still names the folder of the previous
    // user.
    const Path configured = environment::get("XDG_RUNTIME_DIR").value_or(""),
               defaultFolder = "/run/user/" + std::to_string(getuid());
    for (const Path& folder : {configured, defaultFolder}) {
        struct stat status;
        if (folder.is_absolute() && stat(folder.c_str(), &status) == 0 && status.st_uid == getuid())
            return folder;
    }
    return caches();
}

Path executable(const std::string& process) {
    std::error_code failure;
    const std::string path = std::filesystem::read_symlink("/proc/" + process + "/exe", failure);
    // The system appends this if an update has replaced the file.
    return path.substr(0, path.find(" (deleted)"));
}

} // namespace platform::folders
