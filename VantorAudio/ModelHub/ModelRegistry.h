#pragma once

#include "Platform/System/Error.h"

#include <map>
#include <string>

/// The addresses of the model hub, the server from which the toolkit downloads its models. Set the base and
/// the overrides before the first request.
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
/// Returns the repository to use instead, or the same one if there is no override.
std::string mapRepoPath(const std::string& repository);
/// Returns the revision to use for the repository, or `fallback` if there is no override.
std::string mapRevision(const std::string& repository, const std::string& fallback);

/// These functions return the address of a file ("resolve") or of information about files ("api"). `path` and
/// `revision` must already be percent-encoded. Throw InvalidURL.
std::string resolveModel(const std::string& repository, const std::string& path, const std::string& revision);
std::string apiModels(const std::string& repository, const std::string& path);
std::string apiDatasets(const std::string& dataset, const std::string& path);
std::string resolveDataset(const std::string& dataset, const std::string& path, const std::string& revision);
/// Returns what the addresses of all files of a data set begin with.
std::string resolveDatasetBase(const std::string& dataset, const std::string& revision);

/// Replaces the user name and password in an address with "***", so that it can be logged.
std::string withoutCredentials(const std::string& url);

} // namespace vantor::ModelRegistry
