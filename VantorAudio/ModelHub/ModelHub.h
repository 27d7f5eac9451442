#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/Repo.h"

#include <exception>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace vantor {

/// Mixed into an error that may say that its cause lies outside the model files: fetching them anew can't
/// help.
struct ModelCachePreservingError {
    virtual ~ModelCachePreservingError() = default;
    virtual bool preservesModelCache() const = 0;
};

/// Turns the name of a repository into models: found below a models root, or fetched, then opened. Any
/// thread; several programs may use one models root, since every change of a repository's folder happens
/// under a lock beside it.
///
/// All of it throws DownloadError, platform::HttpError, platform::FileError, platform::MLModelError, and
/// CancellationError or HttpError `cancelled` when the task is cancelled.
namespace ModelHub {

/// Where a repository's files lie.
platform::Path repositoryFolder(Repo repo, const platform::Path& directory);

/// The same switch as HFClient's: nothing is fetched while it is set.
bool offlineMode();
void setOfflineMode(bool offline);

/// Whether the hub answers for a repository now. Only then may local files go to be fetched anew.
bool isAvailable(Repo repo);
/// Whether a failed load may be the fault of a repository's files and these can be fetched anew. Otherwise
/// they had better stay: the network failed, the task was cancelled, memory or disk ran out. Says so in the
/// log.
bool aFreshCopyMayHelp(Repo repo, const std::exception& failure);

/// Where and how to look for a repository's files.
struct Request {
    Repo repo;
    platform::Path directory; ///< the models root
    /// Chooses among the repository's sets of files; see ModelNames.
    std::optional<std::string> variant = {};
    DownloadConfig config = {};
    ProgressHandler progressHandler = {};
};

/// Opens compiled models by their file names, after all that the variant needs is there. Models that can't be
/// opened are fetched anew, once; a failure that they can't have caused leaves them alone.
std::map<std::string, platform::MLModel>
loadModels(const Request& request, const std::vector<std::string>& modelNames,
           platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// The same without a second chance.
std::map<std::string, platform::MLModel>
loadModelsOnce(const Request& request, const std::vector<std::string>& modelNames,
               platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);

/// The same around a function of the caller's: makes sure of the files, and when `load` fails, fetches the
/// whole repository anew and calls it once more. Its cancellation, network errors and
/// ModelCachePreservingErrors leave the files alone.
void loadWithRecovery(const Request& request, const std::set<std::string>& requiredFiles,
                      const std::function<void()>& load);

/// For a load that failed with fresh files too: tells in the log whether they are shorter than on the hub.
/// Never throws.
void logLoadFailureSizeDiagnosis(const Request& request, const std::set<std::string>& requiredFiles);

/// Fetches what is missing of the variant's files, of `additionalModelNames` and of the repository's small
/// files. Reports fractions up to 0.5: the other half is for opening the models.
void download(const Request& request, const std::set<std::string>& additionalModelNames = {});
/// Fetches what is missing below a folder of the repository, several files at a time, into the same folder
/// below `request.directory`. `shouldSkip` gets paths of files and folders.
void downloadSubdirectory(const Request& request, const std::string& subdirectory,
                          const std::function<bool(const std::string& path)>& shouldSkip = {});

/// A small file in memory, after several attempts. `description` names it in messages.
std::string fetchFile(const std::string& url, const std::string& description, int maxAttempts = 4,
                      double minBackoff = 1);

/// Removes a repository's files; throws when there are none.
void clearCache(Repo repo, const platform::Path& directory);
/// Removes the toolkit's own models root. Those that callers chose stay.
void clearAllCaches();

} // namespace ModelHub

namespace MLModelConfigurationUtils {

platform::MLModelConfiguration
defaultConfiguration(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
/// The toolkit's own models root, or a repository's folder in it. Makes nothing.
platform::Path defaultModelsDirectory(std::optional<Repo> repo = {});

} // namespace MLModelConfigurationUtils
} // namespace vantor
