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

/// A base class for errors that may not be the fault of the model files: a new download can't help then.
struct ModelCachePreservingError {
    virtual ~ModelCachePreservingError() = default;
    virtual bool preservesModelCache() const = 0;
};

namespace MLModelConfigurationUtils {

platform::MLModelConfiguration
defaultConfiguration(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// Returns the toolkit's own models root, or a repository's folder in it. Doesn't create it.
platform::Path defaultModelsDirectory(std::optional<Repo> repo = {});

} // namespace MLModelConfigurationUtils

/// Provides the files and models of a repository, from a local models root or from the hub. A family that
/// builds its own set of models needs only this:
///
///     CanaryModels CanaryModels::downloadAndLoad(CanaryPrecision precision, const ProgressHandler& progress)
///     {
///         const ModelHub::Request request{.repo = Repo::canary1bV2,
///                                         .variant = ModelNames::Canary::rawValue(precision),
///                                         .progressHandler = progress};
///         return ModelHub::loadWithRecovery(request, {}, [&](const Path& folder) { return load(folder); });
///     }
///
/// Thread-safe; several programs can share a models root. All functions throw DownloadError,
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

    /// Requests a folder of the hub's repository ("" for everything) instead of a variant's files. Its files
    /// are downloaded several at a time and keep their paths in the hub's repository. `shouldSkip` receives
    /// the paths of files and folders.
    std::optional<std::string> subdirectory = {};
    std::function<bool(const std::string& path)> shouldSkip = {};

    /// Downloads even existing files, which stay until their replacements are complete.
    bool forceDownload = false;
};

/// The lock for changing a repository's folders. One task or program at a time holds it; the others wait. The
/// functions below acquire it themselves.
class Lock {
public:
    /// If it has to wait, logs that and reports the progress of the other download.
    explicit Lock(const Request& request);
    const platform::Path& folder() const { return folder_; } ///< the usual one; it may not exist yet
    /// Informs those who wait for the lock. Thread-safe.
    void report(double fraction) const { lock_.report(fraction); }

private:
    const platform::Path folder_;
    const platform::TransferLock lock_;
};

/// Returns the local folder of the newest release that has all requested files, complete. Without `names`,
/// those are the variant's files or the subdirectory. Doesn't use the network. Load files that belong
/// together from the same folder, because those of different releases don't match. Call this again for a
/// later load, because a folder is removed some time after a newer one has replaced it.
std::optional<platform::Path> findFiles(const Request& request, const Names& names = {});
/// The same, after downloading missing files.
platform::Path ensureFiles(const Request& request, const Names& names = {});
/// Returns whether the files are in this folder, or in that of a newer release next to it, and complete.
/// Doesn't use the network. The existence of a folder or model proves nothing: it exists even while its files
/// are being downloaded or removed.
bool hasFiles(Repo repo, const platform::Path& folder, const Names& names);
/// Returns the models root of a repository's folder, or nothing if that isn't named like the repository.
std::optional<platform::Path> rootOf(Repo repo, const platform::Path& folder);

namespace detail {
void loadWithRecovery(const Request& request, const Names& names,
                      const std::function<void(const platform::Path& folder)>& load);
}
/// Calls `ensureFiles`, then `load` with the folder, and returns its result. `load` must read the whole set
/// from there, including the vocabulary. If it fails, it is called again with other files, if there are any:
/// damaged ones downloaded again, those of the newest release, or those of an older one that is still here.
/// The files aren't blamed for a lack of memory or disk space, network errors or ModelCachePreservingErrors.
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

/// Opens compiled models by their file names, after downloading everything that the variant needs. Recovers
/// from failures in the same way.
std::map<std::string, platform::MLModel>
loadModels(const Request& request, const std::vector<std::string>& modelNames,
           platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// Opens models in a folder, for callers that also load other files from it. Reports fractions from 0.5 to 1.
std::map<std::string, platform::MLModel>
openModels(const platform::Path& folder, const std::vector<std::string>& names,
           platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
           const ProgressHandler& progressHandler = {});

/// After a load has failed even with fresh files, logs whether they are smaller than on the hub. Never
/// throws.
void logLoadFailureSizeDiagnosis(const Request& request, const Names& requiredFiles);

/// Asks the hub for its list, and downloads the missing ones of the request's files, of
/// `additionalModelNames` and of the repository's small files. Reports fractions up to 0.5, because the other
/// half is for opening the models, or up to 1 for a subdirectory.
void download(const Request& request, const Names& additionalModelNames = {});
/// How long to wait for a silent hub if the models are already here.
constexpr double updateTimeoutSeconds = 5;
/// Switches to the hub's newest release and returns its folder. Downloads only what no local release has.
platform::Path update(const Request& request, const Names& names = {});

/// The same setting as in HFClient: nothing is downloaded while it is set.
bool offlineMode();
void setOfflineMode(bool offline);

/// Downloads a small file into memory, with several attempts. `description` names it in messages.
std::string fetchFile(const std::string& url, const std::string& description, int maxAttempts = 4,
                      double minBackoff = 1, double idleTimeoutSeconds = 1800);

/// Removes a repository's files. Throws if there are none.
void clearCache(Repo repo, const platform::Path& directory);
/// Removes the toolkit's own models root, but not those that callers chose.
void clearAllCaches();

} // namespace ModelHub
} // namespace vantor
