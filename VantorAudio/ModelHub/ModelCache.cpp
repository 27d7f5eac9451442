#include "VantorAudio/ModelHub/ModelCache.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/DownloadError.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <utility>

namespace vantor::ModelCache {

namespace files = platform::files;
using platform::FileError;
using platform::Path;

namespace {

constexpr auto compiledModel = ".mlmodelc";
constexpr auto modelData = "coremldata.bin";           ///< a file of most compiled models
constexpr auto revisionFile = ".vantoraudio-revision"; ///< contains the folder's revision
constexpr auto releaseFile = ".vantoraudio-commit";    ///< contains the folder's release
constexpr auto loadedFile = ".vantoraudio-loaded";     ///< lists what has been loaded
constexpr auto pendingMarker = ".pending.partial";     ///< marks an incomplete model
constexpr auto replacements = ".replacements";         ///< suffix of the folder for files of complete models

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

Path withSuffix(Path path, const char* suffix) { return path += suffix; }

/// Reads a small text file. Returns nothing if it is missing or can't be read.
std::optional<std::string> tryRead(const Path& file) {
    try {
        return files::readIfPresent(file);
    } catch (const FileError&) {
        return std::nullopt;
    }
}

void writeRevision(const Path& folder, const std::string& revision) {
    files::write(folder / revisionFile, revision + "\n");
}

bool isPartialTransfer(const std::string& name) {
    return name.ends_with(".partial") || name.ends_with(".partial.etag");
}

/// Returns whether a file is hidden. Hidden files aren't part of a repository: they contain notes by this
/// program, or remain after an interrupted write.
bool isHidden(const Path& path) { return path.filename().string().starts_with('.'); }

/// Returns the path of a hidden file next to the folder: ".vad.lock" for the folder "vad" and the suffix
/// ".lock".
Path hiddenSibling(const Path& folder, const char* suffix) {
    return folder.parent_path() / ("." + folder.filename().string() + suffix);
}

/// Returns the compiled model that a file belongs to, or nothing. For "a/Encoder.mlmodelc/weights.bin", that
/// is "a/Encoder.mlmodelc". If the folder is itself a compiled model, returns "".
std::optional<std::string> bundleOf(const std::string& name, const Path& folder) {
    if (folder.extension() == compiledModel) return "";
    for (auto end = name.find('/');; end = name.find('/', end + 1)) {
        const std::string pathPrefix = name.substr(0, end);
        if (pathPrefix.ends_with(compiledModel)) return pathPrefix;
        if (end == name.npos) return std::nullopt;
    }
}

/// Returns a digest that changes with the files. `ignoresInodes` leaves out their inode numbers, which
/// change on some disks when they are connected again.
std::string fingerprintOf(const Path& folder, const std::set<std::string>& names, bool ignoresInodes) {
    platform::Digest digest(platform::Digest::Kind::sha256);
    const auto add = [&](const Path& path, const files::Info& info) {
        if (!info.isFolder)
            digest.update(fmt::format("{}\n{} {} {}\n", path.string(), info.size,
                                      ignoresInodes ? 0 : info.inode, info.modified.secondsSince1970));
        return files::Walk::into;
    };
    for (const std::string& name : names) {
        const auto info = files::info(folder / name);
        if (info && info->isFolder)
            files::walk(folder / name, add);
        else if (info)
            add(folder / name, *info);
    }
    return digest.finishHex();
}

/// Removes partial files from a complete model, which would otherwise count as incomplete for ever.
void removePartialTransfers(const Path& model) {
    std::vector<Path> partialFiles;
    files::walk(model, [&](const Path& entry, const files::Info& info) {
        if (info.isFolder && files::exists(entry / pendingMarker))
            return files::Walk::skip; // belongs to another download
        if (isPartialTransfer(entry.filename().string())) partialFiles.push_back(entry);
        return files::Walk::into;
    });
    for (const Path& file : partialFiles) files::remove(file);
}

/// Returns whether a file or folder is missing, or has been downloaded only in part.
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

bool hasRevision(const Path& folder, const std::string& revision) {
    const auto revisionMark = tryRead(folder / revisionFile);
    if (!revisionMark) return revision == "main";
    return platform::utf8::isValid(*revisionMark) &&
           platform::text::trimmed(*revisionMark, platform::text::Space::blanksAndBreaks) == revision;
}

std::optional<std::string> release(const Path& folder) {
    if (files::exists(folder / revisionFile)) return std::nullopt;
    const std::string note = tryRead(folder / releaseFile).value_or("");
    const std::string_view release = platform::text::trimmed(note, platform::text::Space::ascii);
    // A commit has 40 digits, and a digest 64.
    const bool isRelease = HFTreeLister::isHex(release, 40) || HFTreeLister::isHex(release, 64);
    return isRelease ? std::optional(std::string(release)) : std::nullopt;
}

std::optional<std::string> commit(const Path& folder) {
    auto recordedRelease = release(folder);
    // A commit has 40 digits.
    return recordedRelease && recordedRelease->size() == 40 ? std::move(recordedRelease) : std::nullopt;
}

void recordRelease(const Path& folder, const std::string& release) {
    files::write(folder / releaseFile, release + "\n");
}

std::set<std::string> recordLoaded(const Path& folder, double seconds, std::set<std::string> names) {
    const auto fingerprintOfOne = [&](const std::string& name) {
        return fingerprintOf(folder, {name}, /*ignoresInodes=*/true);
    };
    std::map<std::string, std::string> fingerprints;
    for (const std::string& name : names) fingerprints[name] = fingerprintOfOne(name);
    const std::string note = tryRead(folder / loadedFile).value_or("");
    bool isUnchanged = true;
    for (const std::string_view line : platform::text::split(note, "\n")) {
        // Each line contains the fingerprint of a file or model, a blank, and its name.
        const auto blank = line.find(' ');
        if (blank == line.npos) continue;
        const std::string name(line.substr(blank + 1)), fingerprint(line.substr(0, blank));
        // A changed file keeps its old fingerprint in the note until it is loaded again.
        if (!files::exists(folder / name) || !fingerprints.emplace(name, fingerprint).second) continue;
        names.insert(name);
        isUnchanged = isUnchanged && fingerprint == fingerprintOfOne(name);
    }
    std::string all;
    for (const auto& [name, fingerprint] : fingerprints) all += fingerprint + " " + name + "\n";
    if (all != note) files::write(folder / loadedFile, all);
    const auto info = files::info(folder / loadedFile);
    const bool isOldEnough = isUnchanged && info && platform::Date::now() - info->modified >= seconds;
    return isOldEnough ? names : std::set<std::string>();
}

bool hasMatchingContent(const RemoteFile& remote, const Path& local) {
    const auto info = files::linkInfo(local);
    return remote.contentID && info && info->isFile &&
           (remote.size < 0 || std::uint64_t(remote.size) == info->size) &&
           remote.contentID->matches(local, platform::checkCancellation);
}

Contents contents(const Path& folder) {
    Contents found;
    if (!files::isFolder(folder)) return found;
    if (folder.extension() == compiledModel) found.bundles.insert("");
    files::walk(folder, [&](const Path& entry, const files::Info& info) {
        const std::string name = entry.lexically_relative(folder).string();
        if (isHidden(entry)) return files::Walk::skip;
        if (entry.extension() == compiledModel) {
            found.bundles.insert(name);
            return files::Walk::skip;
        }
        if (info.isFile && !isPartialTransfer(name)) found.files.insert(name);
        return files::Walk::into;
    });
    return found;
}

std::optional<Contents> legacyCacheContents(const Path& folder, const std::string& revision) {
    if (revision == "main" || files::exists(folder / revisionFile) || !files::isFolder(folder))
        return std::nullopt;
    return contents(folder);
}

bool containsOnly(const Path& folder, const std::vector<RemoteFile>& remote,
                  const std::optional<std::string>& subPath, const std::vector<RemoteFile>& mayDiffer) {
    // The hub's files by their local names, or null for a file that can have any content.
    std::map<std::string, const RemoteFile*> published;
    for (const RemoteFile& file : remote) published.emplace(file.pathBelow(subPath), &file);
    for (const RemoteFile& file : mayDiffer) published[file.pathBelow(subPath)] = nullptr;
    bool isSame = true;
    files::walk(folder, [&](const Path& entry, const files::Info& info) {
        const std::string name = entry.lexically_relative(folder).string();
        if (isHidden(entry)) return files::Walk::skip;
        if (info.isFolder || isPartialTransfer(name)) return files::Walk::into;
        const auto file = published.find(name);
        isSame = file != published.end() && (!file->second || hasMatchingContent(*file->second, entry));
        return isSame ? files::Walk::into : files::Walk::stop;
    });
    return isSame;
}

void adoptLegacyCache(const Path& folder, const std::string& revision, const std::vector<RemoteFile>& remote,
                      const std::optional<std::string>& subPath) {
    const auto found = legacyCacheContents(folder, revision);
    if (!found) return;
    // Models and files that the hub doesn't list are stale. So these begin with everything in the folder, and
    // lose what the hub lists. Files that differ from the hub's are added again below.
    auto [staleBundles, staleFiles] = *found;
    for (const RemoteFile& file : remote) {
        localPath(file, folder, subPath); // rejects a bad name before anything is removed
        const std::string name = file.pathBelow(subPath);
        staleFiles.erase(name);
        if (const auto bundle = bundleOf(name, folder)) staleBundles.erase(*bundle);
    }
    // Partial transfers of these files may be from another revision, so they are removed, too.
    std::vector<Path> leftovers;
    for (const RemoteFile& file : remote) {
        const std::string name = file.pathBelow(subPath);
        const auto bundle = bundleOf(name, folder);
        if (bundle && staleBundles.contains(*bundle)) continue;
        if (!hasMatchingContent(file, folder / name))
            (bundle ? staleBundles : staleFiles).insert(bundle.value_or(name));
        leftovers.push_back(folder / name);
    }
    for (const std::string& name : staleBundles) discard(name.empty() ? folder : folder / name);
    for (const std::string& name : staleFiles) {
        discard(folder / name);
        leftovers.push_back(folder / name);
    }
    for (const Path& file : leftovers)
        for (const char* suffix : {".partial", ".partial.etag"}) files::remove(withSuffix(file, suffix));
    files::createFolder(folder);
    writeRevision(folder, revision);
}

void prepareForDownload(const Path& folder, const std::string& revision) {
    if (hasRevision(folder, revision)) {
        files::createFolder(folder);
        return;
    }
    discard(folder);
    files::createFolder(folder);
    if (revision != "main") writeRevision(folder, revision);
}

void discard(const Path& path) {
    // A folder that is removed file by file looks complete until the last one, so it is renamed first.
    const Path named = files::withoutSlash(path);
    const Path trash = hiddenSibling(named, ".discarded.mlmodelc");
    files::remove(trash); // left by a program that was interrupted
    if (!files::isFolder(named) || files::linkInfo(named)->isLink) {
        files::remove(named);
        return;
    }
    files::move(named, trash);
    files::remove(trash);
}

void replaceContents(const Path& folder, const Path& source) {
    const Path successor = hiddenSibling(folder, replacements);
    files::remove(successor);
    std::uint64_t left = 0; // bytes that are still to be copied
    files::walk(source, [&](const Path&, const files::Info& info) {
        if (!info.isFolder) left += info.size;
        return files::Walk::into;
    });
    try {
        files::createFolder(successor);
        files::walk(source, [&](const Path& entry, const files::Info& info) {
            platform::checkCancellation();
            const Path destination = successor / entry.lexically_relative(source);
            if (info.isFolder) {
                files::createFolder(destination);
                return files::Walk::into;
            }
            left -= info.size;
            // Partial transfers aren't copied. The mark of an incomplete model is, because the copy is
            // incomplete, too.
            if (entry.filename() != pendingMarker && isPartialTransfer(entry.filename().string()))
                return files::Walk::into;
            files::linkOrCopy(entry, destination);
            // A copied file has a single link. If files are copied, stops before the disk is full, which
            // would affect all programs.
            std::error_code ignoredError;
            if (std::filesystem::hard_link_count(destination, ignoredError) < 2 &&
                std::filesystem::space(successor, ignoredError).available < left)
                throw FileError("copy", source, ENOSPC);
            return files::Walk::into;
        });
    } catch (...) {
        files::remove(successor);
        throw;
    }
    discard(folder);
    files::move(successor, folder);
}

void removeReplacements(const Path& folder) { files::remove(hiddenSibling(folder, replacements)); }

std::string fingerprint(const Path& folder, const std::set<std::string>& names) {
    return fingerprintOf(folder, names, /*ignoresInodes=*/false);
}

std::optional<UnusableFiles> unusableFiles(const Path& folder) {
    const std::string note = tryRead(hiddenSibling(folder, ".useless")).value_or("");
    // The file has a line for each field.
    const auto fields = platform::text::split(note, "\n");
    if (fields.size() < 3) return std::nullopt;
    return UnusableFiles{std::string(fields[0]), std::string(fields[1]), std::string(fields[2])};
}

void recordUnusableFiles(const Path& folder, const std::optional<UnusableFiles>& unusable) {
    const Path note = hiddenSibling(folder, ".useless");
    if (!unusable) {
        try {
            if (files::exists(note)) files::remove(note);
        } catch (const FileError&) {
            // The models may be in a read-only folder. The note does no harm then.
        }
        return;
    }
    files::write(note, fmt::format("{}\n{}\n{}\n", unusable->fingerprint, unusable->published,
                                   platform::text::replacing(unusable->error, "\n", " ")));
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
        const auto info = files::info(localPath(file, folder, subPath));
        const std::uint64_t size = info ? info->size : 0;
        if (file.size > 0 && size < std::uint64_t(file.size))
            undersized.push_back(fmt::format("{} ({}/{} bytes)", file.pathBelow(subPath), size, file.size));
    }
    std::sort(undersized.begin(), undersized.end());
    return undersized;
}

Path localPath(const RemoteFile& file, const Path& folder, const std::optional<std::string>& subPath) {
    const auto destination = files::joinedSafely(folder, file.pathBelow(subPath));
    if (!destination) throw DownloadError::invalidResponse();
    return *destination;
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

PendingModels::PendingModels(const Path& folder, const std::vector<Path>& destinations,
                             const std::set<std::string>& names, bool needModelData)
    : folder_(folder), names_(names) {
    // Models with at least one file that is already here.
    std::set<Path> startedModels;
    for (const Path& destination : destinations) {
        const bool isMissing = !files::exists(destination);
        for (const Path& model : modelsOf(destination)) {
            auto& missing = missing_[model];
            if (isMissing)
                missing.insert(destination);
            else
                startedModels.insert(model);
        }
    }
    for (auto& [model, missing] : missing_) {
        if (missing.empty())
            removePartialTransfers(model);
        else if ((startedModels.contains(model) || files::exists(model / modelData)) &&
                 !isIncomplete(model, model.filename().string(), needModelData))
            missing.clear(); // the model is complete, and stays usable
        else {
            createDirectoryRobustly(model);
            files::write(model / pendingMarker, "");
        }
    }
}

Path PendingModels::partialFile(const Path& destination) const {
    const auto isComplete = [&](const Path& model) { return missing_.at(model).empty(); };
    std::lock_guard lock(mutex_);
    if (!files::exists(destination) && std::ranges::none_of(modelsOf(destination), isComplete))
        return withSuffix(destination, ".partial");
    return withSuffix(hiddenSibling(folder_, replacements) / destination.lexically_relative(folder_),
                      ".partial");
}

void PendingModels::markComplete(const Path& destination) {
    std::lock_guard lock(mutex_);
    for (const Path& model : modelsOf(destination)) {
        auto& missing = missing_.at(model);
        if (missing.erase(destination) > 0 && missing.empty()) removePartialTransfers(model);
    }
}

/// Returns the folders of the models that a file belongs to.
std::vector<Path> PendingModels::modelsOf(const Path& destination) const {
    std::set<std::string> models;
    // The name "" stands for the folder itself.
    if (names_.contains("")) models.insert("");
    const std::string name = destination.lexically_relative(folder_).string();
    for (auto end = name.find('/'); end != name.npos; end = name.find('/', end + 1))
        if (names_.contains(name.substr(0, end))) models.insert(name.substr(0, end));
    if (const auto bundle = bundleOf(name, folder_)) models.insert(*bundle);
    std::vector<Path> folders;
    for (const std::string& model : models) folders.push_back(model.empty() ? folder_ : folder_ / model);
    return folders;
}

} // namespace vantor::ModelCache
