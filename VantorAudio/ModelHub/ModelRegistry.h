#pragma once

#include "Platform/System/Error.h"

#include <map>
#include <string>

/// The addresses of the model hub. Set the base and the overrides before anything talks to the hub.
namespace vantor::ModelRegistry {

/// An address that can't be read.
class InvalidURL : public platform::Error {
public:
    explicit InvalidURL(const std::string& url) : Error("Invalid URL construction: " + url) {}
};

/// What was set, else the environment's REGISTRY_URL or MODEL_REGISTRY_URL, else the public hub.
std::string baseURL();
void setBaseURL(std::string url);

/// By repository id or its beginning up to a "/"; the longest one counts.
using Overrides = std::map<std::string, std::string>;
Overrides& repoOverrides();
Overrides& revisionOverrides();
std::string mapRepoPath(const std::string& repository);
std::string mapRevision(const std::string& repository, const std::string& otherwise);

/// `path` and `revision` as they are to stand in the address. All throw InvalidURL.
std::string resolveModel(const std::string& repository, const std::string& path, const std::string& revision);
std::string apiModels(const std::string& repository, const std::string& path);
std::string apiDatasets(const std::string& dataset, const std::string& path);
std::string resolveDataset(const std::string& dataset, const std::string& path, const std::string& revision);
std::string resolveDatasetBase(const std::string& dataset, const std::string& revision);

/// For logs and messages: addresses carry passwords, and broken ones too.
std::string withoutCredentials(const std::string& url);

} // namespace vantor::ModelRegistry
