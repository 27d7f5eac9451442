#include "Platform/Audio/Applications.h"

#include "Platform/Audio/KnownApplications.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"

#include <iomanip>
#include <iterator>
#include <sstream>
#include <vector>

namespace platform {

namespace {

/// One value of a desktop entry or of a sandbox's description: of the first section that has the key.
std::string valueOf(const std::string& key, const std::string& entry) {
    std::istringstream lines(entry);
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(key + "=")) return line.substr(key.size() + 1);
    }
    return "";
}

/// The file name of the program that a desktop entry starts: env NAME=value "/opt/The Program/program" %U.
std::string programOf(const std::string& command) {
    std::istringstream words(command);
    for (std::string word; words >> std::quoted(word);) {
        if (word != "env" && word.find('=') == std::string::npos) return Path(word).filename();
    }
    return "";
}

std::vector<Path> entryFolders() {
    std::vector<Path> folders{folders::applicationSupport() / "applications"};
    std::istringstream shared(environment::get("XDG_DATA_DIRS").value_or("/usr/local/share:/usr/share"));
    for (std::string folder; std::getline(shared, folder, ':');)
        folders.push_back(Path(folder) / "applications");
    return folders;
}

/// Empty for an entry that can't be read: the others still can.
std::string contentOf(const Path& entry) {
    try {
        return files::read(entry);
    } catch (const FileError&) {
        return "";
    }
}

std::vector<Path> entries() {
    std::vector<Path> entries;
    for (const auto& folder : entryFolders()) {
        try {
            for (const auto& file : files::list(folder))
                if (file.extension() == ".desktop") entries.push_back(file);
        } catch (const FileError&) {
            // Most of them don't exist.
        }
    }
    return entries;
}

/// By the name of an executable or of a package, which is its desktop entry's as well.
std::optional<Application> applicationNamed(const std::string& name) {
    if (name.empty()) return std::nullopt;
    if (const auto* known = knownApplication(name)) return Application{known->identifier, known->name};
    for (const auto& file : entries()) {
        const auto entry = contentOf(file);
        if (file.stem() != name && programOf(valueOf("Exec", entry)) != name) continue;
        // Helpers of the desktop and tools for a terminal are no applications to a user.
        if (valueOf("NoDisplay", entry) == "true" || valueOf("Terminal", entry) == "true") continue;
        return Application{file.stem(), valueOf("Name", entry)};
    }
    return std::nullopt;
}

} // namespace

std::optional<Application> applicationOfExecutable(const Path& path) {
    // A Snap package lies in a folder with its name: /snap/name/revision/...
    if (path.string().starts_with("/snap/")) {
        if (auto application = applicationNamed(*std::next(path.begin(), 2))) return application;
    }
    return applicationNamed(path.filename());
}

std::set<std::string> installedApplications() {
    std::set<std::string> identifiers;
    for (const auto& entry : entries()) {
        const auto* known = knownApplication(entry.stem());
        if (!known) known = knownApplication(programOf(valueOf("Exec", contentOf(entry))));
        if (known) identifiers.insert(known->identifier);
    }
    return identifiers;
}

Path executableOfProcess(std::int32_t pid) {
    const Path process = "/proc/" + std::to_string(pid);
    std::error_code failure;
    std::string path = std::filesystem::read_symlink(process / "exe", failure);
    // The end is the system's mark of a file that an update has replaced since.
    if (!failure) return path.substr(0, path.find(" (deleted)"));
    // A browser's sandboxed processes hide their file, not their name.
    try {
        auto name = files::read(process / "comm");
        return name.substr(0, name.find('\n'));
    } catch (const FileError&) {
        return {};
    }
}

std::optional<Application> applicationOfProcess(std::int32_t pid) {
    const Path process = "/proc/" + std::to_string(pid);
    try {
        // A Flatpak package is told by a file at the root of its sandbox.
        const auto sandbox = files::readIfPresent(process / "root/.flatpak-info").value_or("");
        if (auto application = applicationNamed(valueOf("name", sandbox))) return application;
    } catch (const FileError&) {
        // Not ours to look into; its program is still known.
    }
    return applicationOfExecutable(executableOfProcess(pid));
}

} // namespace platform
