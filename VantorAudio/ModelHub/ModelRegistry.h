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

/// Returns the address set below, or the variable REGISTRY_URL or MODEL_REGISTRY_URL, or the public hub.
std::string baseURL();
void setBaseURL(std::string url);

/// The keys are repository ids, or their beginnings up to a "/". The longest match wins.
using Overrides = std::map<std::string, std::string>;
Overrides& repoOverrides();
Overrides& revisionOverrides();
std::string mapRepoPath(const std::string& repository);
std::string mapRevision(const std::string& repository, const std::string& fallback);

/// `path` and `revision` must already be encoded. All but the last function throw InvalidURL.
std::string resolveModel(const std::string& repository, const std::string& path, const std::string& revision);
std::string apiModels(const std::string& repository, const std::string& path);
std::string apiDatasets(const std::string& dataset, const std::string& path);
std::string resolveDataset(const std::string& dataset, const std::string& path, const std::string& revision);
std::string resolveDatasetBase(const std::string& dataset, const std::string& revision);

/// For logs and messages: removes passwords from an address, even an invalid one.
std::string withoutCredentials(const std::string& url);

} // namespace vantor::ModelRegistry
