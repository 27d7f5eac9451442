#pragma once

#include "Platform/Json/Json.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace auralex {

/// The models that suit a group of machines. Each is named by its folder in the repository.
struct ModelSupport {
    std::string defaultModel;           ///< the recommended one
    std::vector<std::string> supported; ///< in the configuration's order
    std::vector<std::string> disabled;  ///< known, but not for these machines

    bool operator==(const ModelSupport&) const = default;
};

/// A group of machines, and the models for it.
struct DeviceSupport {
    std::optional<std::string> chips;     ///< for display
    std::vector<std::string> identifiers; ///< beginnings of machine names, such as "Mac14"
    ModelSupport models;

    bool operator==(const DeviceSupport&) const = default;
};

/// Tells which models run on which machines. Immutable and thread-safe.
class ModelSupportConfig {
public:
    /// With `includeFallback`, adds the built-in configuration, provided that it is for the same repository.
    ModelSupportConfig(std::string repoName, std::string repoVersion,
                       std::vector<DeviceSupport> deviceSupports, bool includeFallback = true);

    const std::string& repoName() const { return repoName_; }
    const std::string& repoVersion() const { return repoVersion_; }
    const std::vector<DeviceSupport>& deviceSupports() const { return deviceSupports_; }
    const std::vector<std::string>& knownModels() const { return knownModels_; }
    /// Returns the group for all machines that belong to no other group.
    const DeviceSupport& defaultSupport() const { return defaultSupport_; }

    /// Returns the models for a machine. If several groups match, the one with the longest identifier counts.
    /// If none matches, returns the models of `defaultSupport`.
    const ModelSupport& modelSupport(std::string_view machineIdentifier) const;

    /// Reads the configuration file of a model repository. Adds the built-in configuration, like the
    /// constructor. Throws platform::JsonError.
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
/// Returns the hub's address: the environment variable HF_ENDPOINT or, if it isn't set, the public hub.
std::string defaultRemoteEndpoint();
/// Returns the built-in configuration, which is used if no newer one is available.
const ModelSupportConfig& fallbackModelSupportConfig();
const std::vector<std::string>& knownModels();

} // namespace Constants

namespace ModelUtilities {

/// Returns the models for a machine. If no configuration is given, uses the built-in one.
ModelSupport modelSupport(std::string_view machineIdentifier,
                          const std::optional<ModelSupportConfig>& config = std::nullopt);
/// Returns the names of the model folders among a repository's paths, from tiny to large. Despite the name,
/// it formats nothing. The name of a model folder ends with a size, such as "small", or contains "large".
std::vector<std::string> formatModelFiles(const std::vector<std::string>& paths);

} // namespace ModelUtilities

} // namespace auralex
