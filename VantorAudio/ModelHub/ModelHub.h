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

/// Mixed into an error that may say that its cause lies outside the model files: fetching them anew can't
/// help.
struct ModelCachePreservingError {
    virtual ~ModelCachePreservingError() = default;
    virtual bool preservesModelCache() const = 0;
};

namespace MLModelConfigurationUtils {

platform::MLModelConfiguration
defaultConfiguration(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// The toolkit's own models root, or a repository's folder in it. Makes nothing.
platform::Path defaultModelsDirectory(std::optional<Repo> repo = {});

} // namespace MLModelConfigurationUtils

/// Turns the name of a repository into files and models: found below a models root, or fetched. A family that
/// builds its own model set needs no more than this:
///
///     CanaryModels CanaryModels::downloadAndLoad(CanaryPrecision precision, const ProgressHandler& progress)
///     {
///         const ModelHub::Request request{.repo = Repo::canary1bV2,
///                                         .variant = ModelNames::Canary::rawValue(precision),
///                                         .progressHandler = progress};
///         return ModelHub::loadWithRecovery(request, {}, [&](const Path& folder) { return load(folder); });
///     }
///
/// Any thread; several programs may use one models root. All of it throws DownloadError, platform::HttpError,
/// platform::FileError, platform::MLModelError, and platform::CancellationError.
namespace ModelHub {

/// Files and compiled models by their paths below the repository's folder.
using Names = std::set<std::string>;

/// Which files of which repository, and where they are to lie.
struct Request {
    Repo repo;
    platform::Path directory = MLModelConfigurationUtils::defaultModelsDirectory(); ///< the models root
    /// Chooses among the repository's sets of files; see ModelNames.
    std::optional<std::string> variant = {};
    DownloadConfig config = {};
    ProgressHandler progressHandler = {};

    /// In place of a variant's files: all that a folder of the hub's repository holds ("" for everything),
    /// several files at a time, each at its path in the hub's repository. `shouldSkip` gets paths of files
    /// and folders.
    std::optional<std::string> subdirectory = {};
    std::function<bool(const std::string& path)> shouldSkip = {};

    /// Fetches even what is there, which stays until its successor is whole.
    bool forceDownload = false;
};

/// The right to change a repository's folders: one task or program has it, the others wait for it. The
/// functions below take it themselves.
class Lock {
public:
    /// Says in the log when it has to wait, and reports how far the other one is.
    explicit Lock(const Request& request);
    const platform::Path& folder() const { return folder_; } ///< the usual one; may not exist yet
    /// For those who wait. Any thread.
    void report(double fraction) const { lock_.report(fraction); }

private:
    const platform::Path folder_;
    const platform::TransferLock lock_;
};

/// Where a request's files are: the folder of the newest release that is here with all of them, whole.
/// Without names that is all that the variant needs, or the subdirectory. Asks nobody. What is loaded
/// together comes from one such folder: those of other releases don't fit. Ask again for a later load: a
/// folder goes some time after a newer one has taken its place.
std::optional<platform::Path> findFiles(const Request& request, const Names& names = {});
/// The same after fetching what is missing, if anything is.
platform::Path ensureFiles(const Request& request, const Names& names = {});
/// Whether files of the repository are in that folder, or in that of a newer release beside it, and whole;
/// asks nobody. A folder or a model that exists tells nothing: it does so from before its first file to after
/// its last.
bool hasFiles(Repo repo, const platform::Path& folder, const Names& names);
/// The models root around a repository's folder; nothing when that isn't named like the repository.
std::optional<platform::Path> rootOf(Repo repo, const platform::Path& folder);

namespace detail {
void loadWithRecovery(const Request& request, const Names& names,
                      const std::function<void(const platform::Path& folder)>& load);
}
/// `ensureFiles`, then `load` with the folder; returns what that returns. `load` takes a whole set from
/// there, its vocabulary, too. When it fails it is called again with other files, if there are any: with
/// damaged ones fetched anew, with those of the newest release, with an older one that is still here. Lack of
/// memory or disk, the network and ModelCachePreservingErrors are no fault of the files.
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

/// Opens compiled models by their file names, after all that the variant needs is there; with the same second
/// chance.
std::map<std::string, platform::MLModel>
loadModels(const Request& request, const std::vector<std::string>& modelNames,
           platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// The models of a folder, for those who load more than these from it. Reports fractions from 0.5 up to 1.
std::map<std::string, platform::MLModel>
openModels(const platform::Path& folder, const std::vector<std::string>& names,
           platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
           const ProgressHandler& progressHandler = {});

/// For a load that failed with fresh files too: tells in the log whether they are shorter than on the hub.
/// Never throws.
void logLoadFailureSizeDiagnosis(const Request& request, const Names& requiredFiles);

/// Asks the hub for its list, and fetches what is missing of the request's files, of `additionalModelNames`
/// and of the repository's small files. Reports fractions up to 0.5, the other half is for opening the
/// models; up to 1 for a subdirectory.
void download(const Request& request, const Names& additionalModelNames = {});
/// Where models are here already, nobody wants to wait longer for a hub that says nothing.
constexpr double secondsForUpdates = 5;
/// Goes over to the hub's newest release, and returns its folder. Fetches only what is not here in any
/// release.
platform::Path update(const Request& request, const Names& names = {});

/// The same switch as HFClient's: nothing is fetched while it is set.
bool offlineMode();
void setOfflineMode(bool offline);

/// A small file in memory, after several attempts. `description` names it in messages.
std::string fetchFile(const std::string& url, const std::string& description, int maxAttempts = 4,
                      double minBackoff = 1, double silenceSeconds = 1800);

/// Removes a repository's files; throws when there are none.
void clearCache(Repo repo, const platform::Path& directory);
/// Removes the toolkit's own models root. Those that callers chose stay.
void clearAllCaches();

} // namespace ModelHub
} // namespace vantor
