#include "Platform/Audio/Applications.h"

#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"

#include <algorithm>
#include <iomanip>
#include <iterator>
#include <sstream>
#include <vector>

namespace platform {

namespace {

/// Returns a value of a desktop entry or a sandbox's info file, from the first section that has the key.
std::string valueOf(const std::string& key, const std::string& entry) {
    std::istringstream lines(entry);
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(key + "=")) return line.substr(key.size() + 1);
    }
    return "";
}

/// The command of a desktop entry, such as: env NAME=value "/opt/The Program/program" --new file %U.
struct Command {
    std::string program;               ///< file name of the program
    std::vector<std::string> operands; ///< arguments without options ("--new") and placeholders ("%U")
};

Command commandOf(const std::string& entry) {
    Command command;
    std::istringstream words(valueOf("Exec", entry));
    for (std::string word; words >> std::quoted(word);) {
        if (!command.program.empty()) {
            if (!word.starts_with('-') && !word.starts_with('%')) command.operands.push_back(word);
        } else if (word != "env" && word.find('=') == std::string::npos) { // skips "env NAME=value"
            command.program = Path(word).filename();
        }
    }
    return command;
}

/// Returns whether the entry's command starts this program. Its arguments must match, too: an interpreter
/// such as Python runs many scripts, each with an entry of its own.
bool launches(const std::string& entry, const std::string& program,
              const std::vector<std::string>& arguments) {
    const Command command = commandOf(entry);
    return command.program == program && std::ranges::all_of(command.operands, [&](const auto& operand) {
               return std::ranges::find(arguments, operand) != arguments.end();
           });
}

std::vector<Path> entryFolders() {
    std::istringstream shared(environment::get("XDG_DATA_DIRS").value_or("/usr/local/share:/usr/share"));
    std::vector<Path> result{folders::applicationSupport() / "applications"};
    for (std::string folder; std::getline(shared, folder, ':');)
        result.push_back(Path(folder) / "applications");
    // These folders have the entries of Flatpak and Snap packages. After the first such package is installed,
    // XDG_DATA_DIRS lacks them until the user logs in again.
    for (const Path& folder :
         {folders::applicationSupport() / "flatpak/exports/share/applications",
          Path("/var/lib/flatpak/exports/share/applications"), Path("/var/lib/snapd/desktop/applications")})
        if (std::ranges::find(result, folder) == result.end()) result.push_back(folder);
    return result;
}

std::vector<Path> entriesOf(const std::vector<Path>& folders) {
    std::vector<Path> entries;
    for (const auto& folder : folders) {
        try {
            for (const auto& file : files::list(folder))
                if (file.extension() == ".desktop") entries.push_back(file);
        } catch (const FileError&) {
            // Most of these folders don't exist.
        }
    }
    return entries;
}

std::vector<Path> entries() { return entriesOf(entryFolders()); }

/// Returns the application of a desktop entry, or nullopt for desktop helpers and terminal tools, which
/// aren't applications to a user.
std::optional<Application> applicationOfEntry(const Path& file, const std::string& entry) {
    if (valueOf("NoDisplay", entry) == "true" || valueOf("Terminal", entry) == "true") return std::nullopt;
    return Application{file.stem(), valueOf("Name", entry)};
}

/// Returns the application of a running AppImage: a mounted or unpacked folder with "AppRun" and a desktop
/// entry at the top.
std::optional<Application> applicationOfAppImage(const Path& executable, const ApplicationLookup& lookUp) {
    Path folder = executable.parent_path();
    while (folder.has_relative_path() && !files::exists(folder / "AppRun")) folder = folder.parent_path();
    if (!folder.has_relative_path()) return std::nullopt;
    for (const auto& file : entriesOf({folder})) {
        // The caller may know the application by another identifier or name than its entry gives.
        if (auto application = lookUp(file.stem())) return application;
        if (auto application = applicationOfEntry(file, files::readIfPossible(file))) return application;
    }
    return std::nullopt;
}

/// Finds an application by the name of its executable or its package. The desktop entry of a package has the
/// package's name.
std::optional<Application> applicationNamed(const std::string& name,
                                            const std::vector<std::string>& arguments,
                                            const ApplicationLookup& lookUp) {
    if (name.empty()) return std::nullopt;
    if (auto application = lookUp(name)) return application;
    for (const auto& file : entries()) {
        const auto entry = files::readIfPossible(file);
        if (file.stem() != name && !launches(entry, name, arguments)) continue;
        if (auto application = applicationOfEntry(file, entry)) return application;
    }
    return std::nullopt;
}

} // namespace

std::optional<Application> applicationOfExecutable(const Path& path,
                                                   const std::vector<std::string>& arguments,
                                                   const ApplicationLookup& lookUp) {
    // A Snap package is in a folder with its name: /snap/name/revision/...
    if (path.string().starts_with("/snap/")) {
        if (auto application = applicationNamed(*std::next(path.begin(), 2), /*arguments=*/{}, lookUp))
            return application;
    }
    if (auto application = applicationNamed(path.filename(), arguments, lookUp)) return application;
    // The process of a script runs its interpreter, such as Python. After its name, the first argument that
    // isn't an option is the path of the script.
    const auto afterName = arguments.empty() ? arguments.end() : arguments.begin() + 1;
    const auto script = std::find_if(afterName, arguments.end(),
                                     [](const auto& argument) { return !argument.starts_with('-'); });
    if (script != arguments.end() && script->starts_with('/')) {
        if (auto application = applicationNamed(Path(*script).filename(), /*arguments=*/{}, lookUp))
            return application;
    }
    // If a process hides its path, `path` is only a name. The command line may still begin with the full
    // path.
    const bool isPathHidden = !path.has_parent_path();
    return applicationOfAppImage(isPathHidden && !arguments.empty() ? Path(arguments[0]) : path, lookUp);
}

std::set<std::string> installedApplications(const ApplicationLookup& lookUp) {
    std::set<std::string> identifiers;
    for (const auto& entry : entries()) {
        auto application = lookUp(entry.stem());
        if (!application) application = lookUp(commandOf(files::readIfPossible(entry)).program);
        if (application) identifiers.insert(application->identifier);
    }
    return identifiers;
}

Path executableOfProcess(std::int32_t pid) {
    const auto process = std::to_string(pid);
    if (auto file = folders::executable(process); !file.empty()) return file;
    // A browser's sandboxed processes hide their path, but not their name.
    const auto name = files::readIfPossible("/proc/" + process + "/comm");
    return name.substr(0, name.find('\n'));
}

std::optional<Application> applicationOfProcess(std::int32_t pid, const ApplicationLookup& lookUp) {
    const Path process = "/proc/" + std::to_string(pid);
    // A file at the root of a Flatpak sandbox names the package.
    const auto packageInfo = files::readIfPossible(process / "root/.flatpak-info");
    if (auto application = applicationNamed(valueOf("name", packageInfo), /*arguments=*/{}, lookUp))
        return application;
    std::vector<std::string> arguments;
    std::istringstream words(files::readIfPossible(process / "cmdline"));
    for (std::string word; std::getline(words, word, '\0');) arguments.push_back(word);
    return applicationOfExecutable(executableOfProcess(pid), arguments, lookUp);
}

} // namespace platform
