#pragma once

#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/HFTreeLister.h"

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// What the local folder of a repository holds, and whether it can be trusted. Names are relative to that
/// folder. Files of a pinned revision are marked with it; those of "main" never are. Whoever changes a folder
/// holds its lock, see ModelHub. Throws platform::FileError.
namespace vantor::ModelCache {

/// Whether the folder's files belong to that revision.
bool isCurrent(const platform::Path& folder, const std::string& revision);

/// What a folder from before the marks holds: compiled models ("" for the folder itself) and other files.
/// Nothing when there is nothing to adopt.
struct LegacyContents {
    std::set<std::string> bundles, files;
    bool operator==(const LegacyContents&) const = default;
};
std::optional<LegacyContents> legacyCacheContents(const platform::Path& folder, const std::string& revision);
/// Keeps what is the same as on the hub, file by file, removes the rest, and marks the folder.
void adoptLegacyCache(const platform::Path& folder, const std::string& revision,
                      const std::vector<RemoteFile>& files, const std::optional<std::string>& subPath);
/// Empties a folder of another revision; makes the folder.
void prepareForDownload(const platform::Path& folder, const std::string& revision);

std::vector<std::string> missingModels(const platform::Path& folder, const std::set<std::string>& models);
/// Throws DownloadError `modelNotFound` for the first missing one.
void verifyModelsPresent(const platform::Path& folder, const std::set<std::string>& models);
/// Also those that arrived in part only. Sorted. `needModelData`: compiled models also need their
/// "coremldata.bin".
std::vector<std::string> incompleteFiles(const platform::Path& folder,
                                         const std::set<std::string>& requiredFiles,
                                         bool needModelData = true);
/// Throws platform::MLModelError when the folder can't be a compiled model.
void validateCompiledModelLayout(const platform::Path& model, const std::string& name);
/// "encoder.bin (100/200 bytes)" for each file that is shorter than on the hub.
std::vector<std::string> undersizedFiles(const std::vector<RemoteFile>& remote, const platform::Path& folder,
                                         const std::optional<std::string>& subPath);

/// These only log what they can't remove.
void purgeCorruptedFiles(const std::vector<std::string>& names, const platform::Path& folder);
void purgeCorruptedCache(const platform::Path& folder);

/// Where a file of the hub belongs. Throws DownloadError `invalidResponse` for a place outside the folder.
platform::Path placeOf(const RemoteFile& file, const platform::Path& folder,
                       const std::optional<std::string>& subPath);
/// Makes a folder, also where a plain file stands in its way.
void createDirectoryRobustly(const platform::Path& folder);

/// Keeps models that consist of many files incomplete, from before the first missing file arrives until the
/// last one has. A mark in the model's folder outlasts the program. Any thread.
class PendingModels {
public:
    /// `places` are all files of the download; `names` are folders that count as one model whatever their
    /// extension.
    PendingModels(const platform::Path& folder, const std::vector<platform::Path>& places,
                  const std::set<std::string>& names = {});
    void arrived(const platform::Path& place);

private:
    std::vector<platform::Path> modelsOf(const platform::Path& place) const;

    const platform::Path folder_;
    const std::set<std::string> names_;
    std::mutex mutex_;
    std::map<platform::Path, std::set<platform::Path>> missing_;
};

} // namespace vantor::ModelCache
