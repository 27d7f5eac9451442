#include "VantorAudio/ModelHub/ModelRegistry.h"

#include "Platform/Net/Url.h"
#include "Platform/System/Environment.h"

#include <fmt/format.h>

#include <utility>

namespace vantor::ModelRegistry {

namespace environment = platform::environment;

namespace {

constexpr auto publicHub = "https://huggingface.co";

std::optional<std::string>& customBaseURL() {
    static std::optional<std::string> url;
    return url;
}

/// Returns the override for a repository id, or null. The key "owner/name" takes precedence over "owner".
const Overrides::value_type* longestMatch(const Overrides& overrides, std::string_view id) {
    const Overrides::value_type* longest = nullptr;
    for (const auto& entry : overrides) {
        const std::string& key = entry.first;
        const bool matches = id.starts_with(key) && (id.size() == key.size() || id[key.size()] == '/');
        if (matches && (!longest || key.size() > longest->first.size())) longest = &entry;
    }
    return longest;
}

/// Returns the address if it is valid, otherwise throws InvalidURL.
std::string validURL(std::string url) {
    if (!platform::Url::parse(url)) throw InvalidURL(withoutCredentials(url));
    return url;
}

} // namespace

std::string baseURL() {
    if (customBaseURL()) return *customBaseURL();
    for (const char* name : {"REGISTRY_URL", "MODEL_REGISTRY_URL"})
        if (auto url = environment::get(name)) return *std::move(url);
    return publicHub;
}

void setBaseURL(std::string url) { customBaseURL() = std::move(url); }

Overrides& repoOverrides() {
    static Overrides overrides;
    return overrides;
}

Overrides& revisionOverrides() {
    static Overrides overrides;
    return overrides;
}

std::string mapRepoPath(const std::string& repository) {
    const auto* match = longestMatch(repoOverrides(), repository);
    return match ? match->second + repository.substr(match->first.size()) : repository;
}

std::string mapRevision(const std::string& repository, const std::string& fallback) {
    const auto* match = longestMatch(revisionOverrides(), repository);
    return match ? match->second : fallback;
}

/// Returns the address of a file. On the hub, these addresses contain "resolve".
std::string resolveModel(const std::string& repository, const std::string& path,
                         const std::string& revision) {
    return validURL(fmt::format("{}/{}/resolve/{}/{}", baseURL(), mapRepoPath(repository), revision, path));
}

std::string apiModels(const std::string& repository, const std::string& path) {
    return validURL(fmt::format("{}/api/models/{}/{}", baseURL(), mapRepoPath(repository), path));
}

std::string apiDatasets(const std::string& dataset, const std::string& path) {
    return validURL(fmt::format("{}/api/datasets/{}/{}", baseURL(), dataset, path));
}

std::string resolveDataset(const std::string& dataset, const std::string& path, const std::string& revision) {
    return validURL(resolveDatasetBase(dataset, revision) + "/" + path);
}

std::string resolveDatasetBase(const std::string& dataset, const std::string& revision) {
    return fmt::format("{}/datasets/{}/resolve/{}", baseURL(), dataset, revision);
}

std::string withoutCredentials(const std::string& url) {
    const auto end = url.rfind('@');
    if (end == std::string::npos) return url;
    const auto scheme = url.find("://");
    const std::size_t start = scheme < end ? scheme + 3 : 0; // after "://"
    return url.substr(0, start) + "***" + url.substr(end);
}

} // namespace vantor::ModelRegistry
