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
constexpr auto coreMLData = "coremldata.bin";          ///< a file of most compiled models
constexpr auto revisionFile = ".vantoraudio-revision"; ///< names the revision; missing if that is "main"
constexpr auto releaseFile = ".vantoraudio-commit";    ///< says which state of "main" the files belong to
constexpr auto loadedFile = ".vantoraudio-loaded";     ///< lists what has been loaded
constexpr auto pendingMarker = ".pending.partial";     ///< marks an incomplete model
/// Suffix of a hidden folder next to the repository's. It contains new files that aren't complete yet, while
/// the old ones are still in use.
constexpr auto replacementsSuffix = ".replacements";

/// Lets `files::walk` go on with the next entry. If the current one is a folder, that is its first entry.
constexpr auto goOn = files::Walk::into;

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

/// Returns the path of a file or model. The name "" stands for the folder itself.
Path pathOf(const std::string& name, const Path& folder) { return name.empty() ? folder : folder / name; }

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
        return goOn;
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
        return goOn;
    });
    for (const Path& file : partialFiles) files::remove(file);
}

/// Returns whether a file or folder is missing, or has been downloaded only in part.
bool isIncomplete(const Path& path, const std::string& name, bool needsCoremldataBin) {
    if (!files::exists(path)) return true;
    if (name.ends_with(compiledModel) &&
        (!files::isFolder(path) || (needsCoremldataBin && !files::exists(path / coreMLData))))
        return true;
    bool hasPartialFile = false;
    if (files::isFolder(path))
        files::walk(path, [&](const Path& entry, const files::Info&) {
            hasPartialFile = entry.extension() == ".partial"; // also true for `pendingMarker`
            return hasPartialFile ? files::Walk::stop : goOn;
        });
    return hasPartialFile;
}

/// Reads the content of `loadedFile`. Each line has the fingerprint that a file or model had when it was
/// loaded, a blank, and its name. Returns the fingerprints by name.
std::map<std::string, std::string> parseLoaded(const std::string& note) {
    std::map<std::string, std::string> fingerprints;
    for (const std::string_view line : platform::text::split(note, "\n"))
        if (const auto blank = line.find(' '); blank != line.npos)
            fingerprints.emplace(line.substr(blank + 1), line.substr(0, blank));
    return fingerprints;
}

} // namespace

bool hasRevision(const Path& folder, const std::string& revision) {
    const auto revisionMark = tryRead(folder / revisionFile);
    if (!revisionMark) return revision == "main"; // "main" isn't recorded
    return platform::utf8::isValid(*revisionMark) &&
           platform::text::trimmed(*revisionMark, platform::text::Space::blanksAndBreaks) == revision;
}

std::optional<std::string> release(const Path& folder) {
    const bool isMain = !files::exists(folder / revisionFile);
    if (!isMain) return std::nullopt;
    const std::string note = tryRead(folder / releaseFile).value_or("");
    const std::string_view release = platform::text::trimmed(note, platform::text::Space::ascii);
    // A commit has 40 digits, and a digest of the hub's file list has 64.
    const bool isValid = HFTreeLister::isHex(release, 40) || HFTreeLister::isHex(release, 64);
    return isValid ? std::optional(std::string(release)) : std::nullopt;
}

std::optional<std::string> commit(const Path& folder) {
    const auto id = release(folder);
    const bool isCommit = id && id->size() == 40;
    return isCommit ? id : std::nullopt;
}

void recordRelease(const Path& folder, const std::string& release) {
    files::write(folder / releaseFile, release + "\n");
}

void recordLoaded(const Path& folder, const std::set<std::string>& names) {
    const std::string oldNote = tryRead(folder / loadedFile).value_or("");
    auto fingerprints = parseLoaded(oldNote);
    std::erase_if(fingerprints, [&](const auto& entry) { return !files::exists(folder / entry.first); });
    for (const std::string& name : names)
        fingerprints[name] = fingerprintOf(folder, {name}, /*ignoresInodes=*/true);
    std::string note;
    for (const auto& [name, fingerprint] : fingerprints) note += fingerprint + " " + name + "\n";
    // The file's modification time tells when something new was last recorded.
    if (note != oldNote) files::write(folder / loadedFile, note);
}

std::set<std::string> loadedNames(const Path& folder, double minUnchangedSeconds) {
    const auto info = files::info(folder / loadedFile);
    if (!info || platform::Date::now() - info->modified < minUnchangedSeconds) return {};
    std::set<std::string> names;
    for (const auto& [name, fingerprint] : parseLoaded(tryRead(folder / loadedFile).value_or(""))) {
        const bool hasChanged = fingerprint != fingerprintOf(folder, {name}, /*ignoresInodes=*/true);
        if (hasChanged) return {};
        names.insert(name);
    }
    return names;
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
    if (folder.extension() == compiledModel) found.bundles.insert(""); // the folder itself
    files::walk(folder, [&](const Path& entry, const files::Info& info) {
        const std::string name = entry.lexically_relative(folder).string();
        if (isHidden(entry)) return files::Walk::skip;
        if (entry.extension() == compiledModel) {
            found.bundles.insert(name);
            return files::Walk::skip;
        }
        if (info.isFile && !isPartialTransfer(name)) found.files.insert(name);
        return goOn;
    });
    return found;
}

std::optional<Contents> legacyCacheContents(const Path& folder, const std::string& revision) {
    const bool isRecorded = files::exists(folder / revisionFile);
    const bool isLegacy = revision != "main" && !isRecorded && files::isFolder(folder);
    return isLegacy ? std::optional(contents(folder)) : std::nullopt;
}

bool containsOnly(const Path& folder, const std::vector<RemoteFile>& remote,
                  const std::optional<std::string>& hubFolder, const std::vector<RemoteFile>& mayDiffer) {
    // The hub's files by their local names, or null for a file that can have any content.
    std::map<std::string, const RemoteFile*> published;
    for (const RemoteFile& file : remote) published.emplace(file.pathBelow(hubFolder), &file);
    for (const RemoteFile& file : mayDiffer) published[file.pathBelow(hubFolder)] = nullptr;
    bool isSame = true;
    files::walk(folder, [&](const Path& entry, const files::Info& info) {
        const std::string name = entry.lexically_relative(folder).string();
        if (isHidden(entry)) return files::Walk::skip;
        if (info.isFolder || isPartialTransfer(name)) return goOn;
        const auto file = published.find(name);
        isSame = file != published.end() && (!file->second || hasMatchingContent(*file->second, entry));
        return isSame ? goOn : files::Walk::stop;
    });
    return isSame;
}

void adoptLegacyCache(const Path& folder, const std::string& revision, const std::vector<RemoteFile>& remote,
                      const std::optional<std::string>& hubFolder) {
    const auto found = legacyCacheContents(folder, revision);
    if (!found) return;
    // Everything in the folder that the hub doesn't list is stale.
    auto [staleBundles, staleFiles] = *found;
    for (const RemoteFile& file : remote) {
        localPath(file, folder, hubFolder); // rejects a bad name before anything is removed
        const std::string name = file.pathBelow(hubFolder);
        staleFiles.erase(name);
        if (const auto bundle = bundleOf(name, folder)) staleBundles.erase(*bundle);
    }
    // Listed files that differ from the hub's are stale, too, and so are models with such files.
    std::set<std::string> allFiles = staleFiles; // the listed files are added below
    for (const RemoteFile& file : remote) {
        const std::string name = file.pathBelow(hubFolder);
        allFiles.insert(name);
        const auto bundle = bundleOf(name, folder);
        if (bundle && staleBundles.contains(*bundle)) continue;
        if (hasMatchingContent(file, folder / name)) continue;
        if (bundle)
            staleBundles.insert(*bundle);
        else
            staleFiles.insert(name);
    }
    for (const std::string& name : staleBundles) discard(pathOf(name, folder));
    for (const std::string& name : staleFiles) discard(folder / name);
    // Partial transfers may be from another revision, so they are removed, too.
    for (const std::string& name : allFiles)
        for (const char* suffix : {".partial", ".partial.etag"})
            files::remove(withSuffix(folder / name, suffix));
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
    if (revision != "main") writeRevision(folder, revision); // without a record, the revision is "main"
}

void discard(const Path& path) {
    const Path target = files::withoutSlash(path); // a path with a slash at the end has no file name
    // A folder is renamed before its files are removed, so that nobody takes the remaining ones for a
    // complete model. Old versions of this program also search hidden folders, but not inside compiled
    // models, hence the extension.
    const Path trash = hiddenSibling(target, ".discarded.mlmodelc");
    files::remove(trash); // left by a program that was interrupted
    if (!files::isFolder(target) || files::linkInfo(target)->isLink) {
        files::remove(target);
        return;
    }
    files::move(target, trash);
    files::remove(trash);
}

void replaceContents(const Path& folder, const Path& source) {
    const Path successor = hiddenSibling(folder, replacementsSuffix);
    files::remove(successor);
    std::uint64_t remainingBytes = 0;
    files::walk(source, [&](const Path&, const files::Info& info) {
        if (!info.isFolder) remainingBytes += info.size;
        return goOn;
    });
    try {
        files::createFolder(successor);
        files::walk(source, [&](const Path& entry, const files::Info& info) {
            platform::checkCancellation();
            const Path destination = successor / entry.lexically_relative(source);
            if (info.isFolder) {
                files::createFolder(destination);
                return goOn;
            }
            remainingBytes -= info.size;
            // Partial transfers aren't copied, except the marker of an incomplete model, because the model's
            // copy is incomplete, too.
            if (entry.filename() != pendingMarker && isPartialTransfer(entry.filename().string()))
                return goOn;
            files::linkOrCopy(entry, destination);
            // If files are copied instead of linked, stops before the disk is full.
            std::error_code ignoredError;
            const bool isCopied = std::filesystem::hard_link_count(destination, ignoredError) < 2;
            if (isCopied && std::filesystem::space(successor, ignoredError).available < remainingBytes)
                throw FileError("copy", source, ENOSPC);
            return goOn;
        });
    } catch (...) {
        files::remove(successor);
        throw;
    }
    discard(folder);
    files::move(successor, folder);
}

void removeUnfinishedReplacements(const Path& folder) {
    files::remove(hiddenSibling(folder, replacementsSuffix));
}

std::string fingerprint(const Path& folder, const std::set<std::string>& names) {
    return fingerprintOf(folder, names, /*ignoresInodes=*/false);
}

std::optional<UnusableFiles> unusableFiles(const Path& folder) {
    const std::string note = tryRead(hiddenSibling(folder, ".useless")).value_or("");
    // The file has a line for each field.
    const auto fields = platform::text::split(note, "\n");
    if (fields.size() < 3) return std::nullopt;
    return UnusableFiles{.localFingerprint = std::string(fields[0]),
                         .hubFingerprint = std::string(fields[1]),
                         .error = std::string(fields[2])};
}

void setUnusableFiles(const Path& folder, const std::optional<UnusableFiles>& unusable) {
    const Path note = hiddenSibling(folder, ".useless");
    if (!unusable) {
        try {
            if (files::exists(note)) files::remove(note);
        } catch (const FileError&) {
            // The folder may be read-only. Then the note stays: other releases are preferred, but these files
            // can still be loaded.
        }
        return;
    }
    files::write(note, fmt::format("{}\n{}\n{}\n", unusable->localFingerprint, unusable->hubFingerprint,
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
                                         bool needsCoremldataBin) {
    std::vector<std::string> incomplete;
    for (const std::string& name : requiredFiles)
        if (isIncomplete(folder / name, name, needsCoremldataBin)) incomplete.push_back(name);
    return incomplete;
}

void validateCompiledModelLayout(const Path& model, const std::string& name) {
    using platform::MLModelError;
    if (!files::exists(model))
        throw MLModelError(MLModelError::Reason::missing, "Model file not found: " + name);
    if (!files::isFolder(model))
        throw MLModelError(MLModelError::Reason::damaged, "Model path is not a directory: " + name);
    if (!files::exists(model / coreMLData)) {
        logger().error("Missing coremldata.bin in " + name);
        throw MLModelError(MLModelError::Reason::damaged, "Missing coremldata.bin in model: " + name);
    }
}

std::vector<std::string> undersizedFiles(const std::vector<RemoteFile>& remote, const Path& folder,
                                         const std::optional<std::string>& hubFolder) {
    std::vector<std::string> undersized;
    for (const RemoteFile& file : remote) {
        const auto info = files::info(localPath(file, folder, hubFolder));
        const std::uint64_t size = info ? info->size : 0;
        if (file.size > 0 && size < std::uint64_t(file.size))
            undersized.push_back(fmt::format("{} ({}/{} bytes)", file.pathBelow(hubFolder), size, file.size));
    }
    std::sort(undersized.begin(), undersized.end());
    return undersized;
}

Path localPath(const RemoteFile& file, const Path& folder, const std::optional<std::string>& hubFolder) {
    const auto destination = files::joinedSafely(folder, file.pathBelow(hubFolder));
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
                             const std::set<std::string>& modelFolders, bool needsCoremldataBin)
    : folder_(folder), modelFolders_(modelFolders) {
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
        const bool isStarted = startedModels.contains(model) || files::exists(model / coreMLData);
        const bool isUsable =
            isStarted && !isIncomplete(model, model.filename().string(), needsCoremldataBin);
        if (missing.empty()) {
            removePartialTransfers(model);
        } else if (isUsable) {
            // The model works without the missing files. A mark would keep programs from using the model.
            missing.clear();
        } else {
            createDirectoryRobustly(model);
            files::write(model / pendingMarker, "");
        }
    }
}

Path PendingModels::partialFile(const Path& destination) const {
    const auto isComplete = [&](const Path& model) { return missing_.at(model).empty(); };
    std::lock_guard lock(mutex_);
    // Next to the destination, a partial file would mark complete models as incomplete.
    const bool mayBeInUse =
        files::exists(destination) || std::ranges::any_of(modelsOf(destination), isComplete);
    if (!mayBeInUse) return withSuffix(destination, ".partial");
    return withSuffix(hiddenSibling(folder_, replacementsSuffix) / destination.lexically_relative(folder_),
                      ".partial");
}

void PendingModels::markComplete(const Path& destination) {
    std::lock_guard lock(mutex_);
    for (const Path& model : modelsOf(destination)) {
        auto& missing = missing_.at(model);
        if (missing.erase(destination) > 0 && missing.empty()) removePartialTransfers(model);
    }
}

std::vector<Path> PendingModels::modelsOf(const Path& destination) const {
    const std::string file = destination.lexically_relative(folder_).string();
    std::set<std::string> models;
    for (const std::string& name : modelFolders_)
        if (name.empty() || file.starts_with(name + "/")) models.insert(name); // "" is the whole folder
    if (const auto bundle = bundleOf(file, folder_)) models.insert(*bundle);
    std::vector<Path> folders;
    for (const std::string& model : models) folders.push_back(pathOf(model, folder_));
    return folders;
}

} // namespace vantor::ModelCache
