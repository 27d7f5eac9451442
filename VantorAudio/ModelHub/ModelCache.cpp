#include "VantorAudio/ModelHub/ModelCache.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/DownloadError.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor::ModelCache {

namespace files = platform::files;
using platform::FileError;
using platform::Path;

namespace {

constexpr auto compiledModel = ".mlmodelc";
constexpr auto modelData = "coremldata.bin";
constexpr auto revisionMark = ".vantoraudio-revision";
constexpr auto pendingMark = ".pending.partial";

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

Path withSuffix(Path path, const char* suffix) { return path += suffix; }

/// Nothing when there is no mark or it can't be read.
std::optional<std::string> readMark(const Path& folder) {
    try {
        return files::readIfPresent(folder / revisionMark);
    } catch (const FileError&) {
        return std::nullopt;
    }
}

void writeMark(const Path& folder, const std::string& revision) {
    files::write(folder / revisionMark, revision + "\n");
}

/// The compiled model that a file belongs to, as a name like its own; "" when that is the folder itself.
std::optional<std::string> bundleOf(const std::string& name, const Path& folder) {
    if (folder.extension() == compiledModel) return "";
    for (auto end = name.find('/');; end = name.find('/', end + 1)) {
        const std::string part = name.substr(0, end);
        if (part.ends_with(compiledModel)) return part;
        if (end == name.npos) return std::nullopt;
    }
}

bool hasMatchingContent(const RemoteFile& remote, const Path& local) {
    using Kind = RemoteFile::ContentID::Kind;
    const auto info = files::linkInfo(local);
    if (!remote.contentID || !info || !info->isFile) return false;
    if (remote.size >= 0 && std::uint64_t(remote.size) != info->size) return false;

    const bool isBlob = remote.contentID->kind == Kind::gitBlobSHA1;
    platform::Digest digest(isBlob ? platform::Digest::Kind::sha1 : platform::Digest::Kind::sha256);
    if (isBlob) digest.update(fmt::format("blob {}", info->size) + '\0');
    platform::File file(local, platform::File::Mode::read);
    digest.update(file);
    return digest.finishHex() == platform::text::lowercased(remote.contentID->digest);
}

/// Also a folder that holds the rest of an interrupted transfer.
bool isIncomplete(const Path& path, const std::string& name, bool needModelData) {
    if (!files::exists(path)) return true;
    if (name.ends_with(compiledModel) &&
        (!files::isFolder(path) || (needModelData && !files::exists(path / modelData))))
        return true;
    bool hasPartialFile = false;
    if (files::isFolder(path))
        files::walk(path, [&](const Path& entry, const files::Info&) {
            hasPartialFile = entry.extension() == ".partial";
            return hasPartialFile ? files::Walk::stop : files::Walk::into;
        });
    return hasPartialFile;
}

} // namespace

bool isCurrent(const Path& folder, const std::string& revision) {
    const auto mark = readMark(folder);
    if (!mark) return revision == "main";
    return platform::utf8::isValid(*mark) &&
           platform::text::trimmed(*mark, platform::text::Space::blanksAndBreaks) == revision;
}

std::optional<LegacyContents> legacyCacheContents(const Path& folder, const std::string& revision) {
    if (revision == "main" || files::exists(folder / revisionMark) || !files::isFolder(folder))
        return std::nullopt;
    LegacyContents contents;
    if (folder.extension() == compiledModel) contents.bundles.insert("");
    files::walk(folder, [&](const Path& entry, const files::Info& info) {
        const std::string name = entry.lexically_relative(folder).string();
        if (entry.extension() == compiledModel) {
            contents.bundles.insert(name);
            return files::Walk::past;
        }
        if (info.isFile && !name.ends_with(".partial") && !name.ends_with(".partial.etag"))
            contents.files.insert(name);
        return files::Walk::into;
    });
    return contents;
}

void adoptLegacyCache(const Path& folder, const std::string& revision, const std::vector<RemoteFile>& remote,
                      const std::optional<std::string>& subPath) {
    const auto legacy = legacyCacheContents(folder, revision);
    if (!legacy) return;

    // Whatever the hub doesn't list is stale; what it lists must match, a compiled model as a whole.
    std::set<std::string> staleBundles = legacy->bundles, staleFiles = legacy->files;
    for (const RemoteFile& file : remote) {
        placeOf(file, folder, subPath); // refuses a bad name before anything is removed
        const std::string name = file.pathBelow(subPath);
        staleFiles.erase(name);
        if (const auto bundle = bundleOf(name, folder)) staleBundles.erase(*bundle);
    }
    std::vector<Path> leftovers;
    for (const RemoteFile& file : remote) {
        const std::string name = file.pathBelow(subPath);
        const auto bundle = bundleOf(name, folder);
        if (bundle && staleBundles.contains(*bundle)) continue;
        if (!hasMatchingContent(file, folder / name))
            (bundle ? staleBundles : staleFiles).insert(bundle.value_or(name));
        leftovers.push_back(folder / name);
    }

    for (const std::string& name : staleBundles) files::remove(name.empty() ? folder : folder / name);
    for (const std::string& name : staleFiles) {
        files::remove(folder / name);
        leftovers.push_back(folder / name);
    }
    for (const Path& file : leftovers)
        for (const char* suffix : {".partial", ".partial.etag"}) files::remove(withSuffix(file, suffix));
    files::createFolder(folder);
    writeMark(folder, revision);
}

void prepareForDownload(const Path& folder, const std::string& revision) {
    if (isCurrent(folder, revision)) {
        files::createFolder(folder);
        return;
    }
    files::remove(folder);
    files::createFolder(folder);
    if (revision != "main") writeMark(folder, revision);
}

std::vector<std::string> missingModels(const Path& folder, const std::set<std::string>& models) {
    std::vector<std::string> missing;
    for (const std::string& name : models)
        if (!files::exists(folder / name)) missing.push_back(name);
    return missing;
}

void verifyModelsPresent(const Path& folder, const std::set<std::string>& models) {
    const auto missing = missingModels(folder, models);
    if (!missing.empty()) throw DownloadError::modelNotFound(missing.front());
}

std::vector<std::string> incompleteFiles(const Path& folder, const std::set<std::string>& requiredFiles,
                                         bool needModelData) {
    std::vector<std::string> incomplete;
    for (const std::string& name : requiredFiles)
        if (isIncomplete(folder / name, name, needModelData)) incomplete.push_back(name);
    return incomplete;
}

void validateCompiledModelLayout(const Path& model, const std::string& name) {
    using platform::MLModelError;
    if (!files::exists(model))
        throw MLModelError(MLModelError::Reason::missing, "Model file not found: " + name);
    if (!files::isFolder(model))
        throw MLModelError(MLModelError::Reason::damaged, "Model path is not a directory: " + name);
    if (!files::exists(model / modelData)) {
        logger().error("Missing coremldata.bin in " + name);
        throw MLModelError(MLModelError::Reason::damaged, "Missing coremldata.bin in model: " + name);
    }
}

std::vector<std::string> undersizedFiles(const std::vector<RemoteFile>& remote, const Path& folder,
                                         const std::optional<std::string>& subPath) {
    std::vector<std::string> undersized;
    for (const RemoteFile& file : remote) {
        const auto info = files::info(placeOf(file, folder, subPath));
        const std::uint64_t size = info ? info->size : 0;
        if (file.size > 0 && size < std::uint64_t(file.size))
            undersized.push_back(fmt::format("{} ({}/{} bytes)", file.pathBelow(subPath), size, file.size));
    }
    std::sort(undersized.begin(), undersized.end());
    return undersized;
}

void purgeCorruptedFiles(const std::vector<std::string>& names, const Path& folder) {
    for (const std::string& name : names)
        for (const char* suffix : {"", ".partial", ".partial.etag"}) {
            const Path path = withSuffix(folder / name, suffix);
            try {
                if (files::remove(path)) logger().info("Deleted corrupted cache entry at " + path.string());
            } catch (const FileError& error) {
                logger().warning(fmt::format("Failed to delete {}: {}", path.string(), error.what()));
            }
        }
}

void purgeCorruptedCache(const Path& folder) {
    try {
        if (files::remove(folder))
            logger().info("Successfully deleted corrupted cache at " + folder.string());
    } catch (const FileError& error) {
        logger().warning(fmt::format("Failed to delete cache: {}", error.what()));
        logger().info("Will attempt to overwrite during re-download");
    }
}

Path placeOf(const RemoteFile& file, const Path& folder, const std::optional<std::string>& subPath) {
    const auto place = files::joinedSafely(folder, file.pathBelow(subPath));
    if (!place) throw DownloadError::invalidResponse();
    return *place;
}

void createDirectoryRobustly(const Path& folder) {
    if (files::isFolder(folder)) return;
    Path path;
    for (const Path& component : folder) {
        path /= component;
        if (!files::exists(path)) break;
        if (files::isFolder(path)) continue;
        logger().warning("Removing file blocking directory creation: " + path.string());
        files::remove(path);
        break;
    }
    files::createFolder(folder);
}

PendingModels::PendingModels(const Path& folder, const std::vector<Path>& places,
                             const std::set<std::string>& names)
    : folder_(folder), names_(names) {
    for (const Path& place : places) {
        const bool isMissing = !files::exists(place);
        for (const Path& model : modelsOf(place)) {
            auto& missing = missing_[model];
            if (isMissing) missing.insert(place);
        }
    }
    for (const auto& [model, missing] : missing_) {
        if (missing.empty()) {
            files::remove(model / pendingMark);
        } else {
            createDirectoryRobustly(model);
            files::write(model / pendingMark, "");
        }
    }
}

void PendingModels::arrived(const Path& place) {
    std::lock_guard lock(mutex_);
    for (const Path& model : modelsOf(place)) {
        auto& missing = missing_.at(model);
        if (missing.erase(place) > 0 && missing.empty()) files::remove(model / pendingMark);
    }
}

/// None for a file that is a whole by itself.
std::vector<Path> PendingModels::modelsOf(const Path& place) const {
    std::set<std::string> models;
    const std::string name = place.lexically_relative(folder_).string();
    for (auto end = name.find('/'); end != name.npos; end = name.find('/', end + 1))
        if (names_.contains(name.substr(0, end))) models.insert(name.substr(0, end));
    if (const auto bundle = bundleOf(name, folder_)) models.insert(*bundle);
    std::vector<Path> folders;
    for (const std::string& model : models) folders.push_back(model.empty() ? folder_ : folder_ / model);
    return folders;
}

} // namespace vantor::ModelCache
