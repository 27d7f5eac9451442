#pragma once

#include "Platform/Json/Json.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace auralex {

/// The model variants for a group of machines, by folder name.
struct ModelSupport {
    std::string defaultModel;           ///< the recommended one
    std::vector<std::string> supported; ///< in the order of the configuration
    std::vector<std::string> disabled;  ///< known, but not for these machines

    bool operator==(const ModelSupport&) const = default;
};

struct DeviceSupport {
    std::optional<std::string> chips;     ///< for display
    std::vector<std::string> identifiers; ///< prefixes of machine identifiers
    ModelSupport models;

    bool operator==(const DeviceSupport&) const = default;
};

/// Which model variants run on which machines. Immutable and thread-safe.
class ModelSupportConfig {
public:
    /// `includeFallback` merges it with the built-in configuration, if that is for the same repository.
    ModelSupportConfig(std::string repoName, std::string repoVersion,
                       std::vector<DeviceSupport> deviceSupports, bool includeFallback = true);

    const std::string& repoName() const { return repoName_; }
    const std::string& repoVersion() const { return repoVersion_; }
    const std::vector<DeviceSupport>& deviceSupports() const { return deviceSupports_; }
    const std::vector<std::string>& knownModels() const { return knownModels_; }
    /// For machines that belong to no group.
    const DeviceSupport& defaultSupport() const { return defaultSupport_; }

    /// Returns the models for the group with the longest prefix of the machine's identifier.
    const ModelSupport& modelSupport(std::string_view machineIdentifier) const;

    /// Reads a model repository's configuration file; merges like the constructor. Throws
    /// platform::JsonError.
    static ModelSupportConfig fromJson(const platform::Json& json);
    platform::Json toJson() const;

private:
    std::string repoName_;
    std::string repoVersion_;
    std::vector<DeviceSupport> deviceSupports_;
    std::vector<std::string> knownModels_;
    DeviceSupport defaultSupport_;
};

namespace Constants {

inline constexpr const char* defaultRemoteConfigName = "config.json";
/// Returns HF_ENDPOINT if set, otherwise the public model hub.
std::string defaultRemoteEndpoint();
/// The built-in configuration, for when no newer one is available.
const ModelSupportConfig& fallbackModelSupportConfig();
const std::vector<std::string>& knownModels();

} // namespace Constants

namespace ModelUtilities {

/// Without a configuration, uses the built-in one.
ModelSupport modelSupport(std::string_view machineIdentifier,
                          const std::optional<ModelSupportConfig>& config = std::nullopt);
/// Returns the distinct folders of model variants among the paths of a repository, from tiny to large.
std::vector<std::string> formatModelFiles(const std::vector<std::string>& paths);

} // namespace ModelUtilities

} // namespace auralex
