#pragma once

#include "Platform/System/Error.h"

#include <map>
#include <string>

/// The addresses of the model hub. Set the base and the overrides before the first request.
namespace vantor::ModelRegistry {

/// An address that can't be parsed.
class InvalidURL : public platform::Error {
public:
    explicit InvalidURL(const std::string& url) : Error("Invalid URL construction: " + url) {}
};

/// Returns the address from `setBaseURL`. By default, that is the environment variable REGISTRY_URL or
/// MODEL_REGISTRY_URL or, without them, the public hub.
std::string baseURL();
void setBaseURL(std::string url);

/// Other repositories or revisions to use instead of the usual ones. A key is the id of a repository,
/// "owner/name", or only "owner" for all its repositories. If several keys match, the longest one wins.
using Overrides = std::map<std::string, std::string>;
Overrides& repoOverrides();
Overrides& revisionOverrides();
/// Return the repository or revision to use according to the overrides. Without one, that is the repository
/// itself, or `fallback`.
std::string mapRepoPath(const std::string& repository);
std::string mapRevision(const std::string& repository, const std::string& fallback);

/// These functions return addresses. `path` and `revision` must already be percent-encoded. All but
/// `resolveDatasetBase` throw InvalidURL.
std::string resolveModel(const std::string& repository, const std::string& path, const std::string& revision);
std::string apiModels(const std::string& repository, const std::string& path);
std::string apiDatasets(const std::string& dataset, const std::string& path);
std::string resolveDataset(const std::string& dataset, const std::string& path, const std::string& revision);
std::string resolveDatasetBase(const std::string& dataset, const std::string& revision);

/// Replaces the user name and password in an address with "***", so that it can be logged.
std::string withoutCredentials(const std::string& url);

} // namespace vantor::ModelRegistry
