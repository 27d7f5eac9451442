#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/Net/TransferLock.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/Repo.h"

#include <exception>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
#include <vector>

namespace vantor {

/// A base class for errors that may not be the fault of the model files. If `preservesModelCache` returns
/// true, the files are kept, because downloading them again wouldn't help.
struct ModelCachePreservingError {
    virtual ~ModelCachePreservingError() = default;
    virtual bool preservesModelCache() const = 0;
};

namespace MLModelConfigurationUtils {

platform::MLModelConfiguration
defaultConfiguration(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// Returns the toolkit's own folder for models. With `repo`, returns the repository's folder in it. Doesn't
/// create the folder.
platform::Path defaultModelsDirectory(std::optional<Repo> repo = {});

} // namespace MLModelConfigurationUtils

/// Downloads the files of a model repository, and loads models from them. All files are in a models root, a
/// local folder with a subfolder for each repository. Sometimes the hub gets new versions of the files; all
/// files of one version are called a release. For example, the recogniser Canary loads its models like this:
///
///     CanaryModels CanaryModels::downloadAndLoad(CanaryPrecision precision, const ProgressHandler& progress)
///     {
///         const ModelHub::Request request{.repo = Repo::canary1bV2,
///                                         .variant = ModelNames::Canary::rawValue(precision),
///                                         .progressHandler = progress};
///         return ModelHub::loadWithRecovery(
///             request, /*names=*/{}, [&](const Path& folder) { return load(folder, precision); });
///     }
///
/// Thread-safe; several programs can share a models root. Most functions throw DownloadError,
/// platform::HttpError, platform::FileError, platform::MLModelError and platform::CancellationError.
namespace ModelHub {

/// Files and compiled models, as paths relative to the repository's folder.
using Names = std::set<std::string>;

/// The requested files of a repository, and where to store them.
struct Request {
    Repo repo;
    platform::Path directory = MLModelConfigurationUtils::defaultModelsDirectory(); ///< the models root
    /// Selects one of the repository's sets of files; see ModelNames.
    std::optional<std::string> variant = {};
    DownloadConfig config = {};
    ProgressHandler progressHandler = {};

    /// Requests all files in this folder of the hub's repository ("" for the whole repository) instead of a
    /// variant's files. They are downloaded several at a time, and have the same paths here as on the hub.
    std::optional<std::string> subdirectory = {};
    /// Returns true for each file or folder in `subdirectory` that isn't needed.
    std::function<bool(const std::string& path)> shouldSkip = {};

    /// Downloads even existing files, which stay until their replacements are complete.
    bool forceDownload = false;
};

/// A lock that a task or program holds while it changes a repository's folders. Others wait for it. The
/// functions below acquire it themselves, except `clearAllCaches`.
class Lock {
public:
    /// Waits until the lock is free. Meanwhile, reports the progress of the download that holds it.
    explicit Lock(const Request& request);
    /// Returns the repository's standard folder, see RepositoryDownload. It may not exist yet.
    const platform::Path& folder() const { return folder_; }
    /// Reports this download's progress to those who wait for the lock. Thread-safe.
    void report(double fraction) const { lock_.report(fraction); }

private:
    const platform::Path folder_;
    const platform::TransferLock lock_;
};

/// Returns the local folder in which all these files are complete, or nothing. Without `names`, looks for the
/// request's files. If several releases have them, returns the folder of the newest one that isn't known to
/// be unusable. Doesn't use the network.
///
/// Load files that belong together from the same folder, because files of different releases may not match.
/// Don't keep the path for a later load: old releases are removed some time after a newer one has arrived.
std::optional<platform::Path> findFiles(const Request& request, const Names& names = {});
/// Downloads missing files, then returns the same folder as `findFiles`.
platform::Path ensureFiles(const Request& request, const Names& names = {});
/// Returns whether the files are complete, in this folder or in that of another release next to it. Doesn't
/// use the network. An existing folder isn't enough: a download or removal may be under way.
bool hasFiles(Repo repo, const platform::Path& folder, const Names& names);
/// Returns the models root that contains a repository's folder. Returns nothing if the folder isn't named
/// like the repository.
std::optional<platform::Path> rootOf(Repo repo, const platform::Path& folder);

namespace detail {
void loadWithRecovery(const Request& request, const Names& names,
                      const std::function<void(const platform::Path& folder)>& load);
}
/// Downloads missing files, calls `load` with their folder and returns its result. `names` are the files that
/// `load` needs, or empty for those of the request. `load` must read all of them from that folder.
///
/// If `load` throws, the files may be damaged. Then damaged ones are downloaded again, and `load` is called
/// with the new files or with those of an older or newer release. It isn't called again after errors that
/// have other causes, such as a cancellation, a lack of memory or disk space, a lost connection or a
/// ModelCachePreservingError.
template<class Load>
auto loadWithRecovery(const Request& request, const Names& names, const Load& load) {
    using Loaded = std::invoke_result_t<const Load&, const platform::Path&>;
    if constexpr (std::is_void_v<Loaded>) {
        detail::loadWithRecovery(request, names, load);
    } else {
        std::optional<Loaded> loaded;
        detail::loadWithRecovery(request, names,
                                 [&](const platform::Path& folder) { loaded.emplace(load(folder)); });
        return *std::move(loaded);
    }
}

/// Downloads everything that the variant needs, and opens the compiled models with these file names. If that
/// fails, tries again in the same way as `loadWithRecovery`.
std::map<std::string, platform::MLModel>
loadModels(const Request& request, const std::vector<std::string>& modelNames,
           platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// Opens models in a folder. Reports fractions from 0.5 to 1, because the first half is for the download.
std::map<std::string, platform::MLModel>
openModels(const platform::Path& folder, const std::vector<std::string>& names,
           platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
           const ProgressHandler& progressHandler = {});

/// Called after files couldn't be loaded. Logs whether they are smaller than the hub's, and so incomplete.
/// Never throws.
void logLoadFailureSizeDiagnosis(const Request& request, const Names& requiredFiles);

/// Asks the hub for the request's files, and downloads those that are missing. If the request is for a
/// variant instead of a subdirectory, also downloads `additionalModelNames` and the small files beside the
/// models, such as settings.
///
/// Reports fractions up to 0.5 for a variant, because the other half is for opening the models, and up to 1
/// for a subdirectory.
void download(const Request& request, const Names& additionalModelNames = {});
/// How long `update` waits for a response if there are older files, with which the caller can go on.
constexpr double updateTimeoutSeconds = 5;
/// Downloads what is new in the hub's latest release, and returns the release's folder.
platform::Path update(const Request& request, const Names& names = {});

/// While offline mode is on, nothing is downloaded. This is the same setting as HFClient::offlineMode.
bool offlineMode();
void setOfflineMode(bool offline);

/// Downloads a small file into memory, with several attempts. `description` names it in messages.
std::string fetchFile(const std::string& url, const std::string& description, int maxAttempts = 4,
                      double minBackoff = 1, double idleTimeoutSeconds = DownloadConfig().timeout);

/// Removes all local files of a repository. Throws platform::FileError if there are none.
void clearCache(Repo repo, const platform::Path& directory);
/// Removes the toolkit's own models root and "~/.cache/vantoraudio", but no folder that a caller has chosen.
/// Only logs errors.
void clearAllCaches();

} // namespace ModelHub
} // namespace vantor
