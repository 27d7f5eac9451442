#pragma once

#include "Platform/Json/Json.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace auralex {

/// The model variants for a group of machines, by the names of their folders.
struct ModelSupport {
    std::string defaultModel;           ///< the recommended one
    std::vector<std::string> supported; ///< in the order of the configuration
    std::vector<std::string> disabled;  ///< known, but not for these machines

    bool operator==(const ModelSupport&) const = default;
};

struct DeviceSupport {
    std::optional<std::string> chips;     ///< for people
    std::vector<std::string> identifiers; ///< beginnings of machine model identifiers
    ModelSupport models;

    bool operator==(const DeviceSupport&) const = default;
};

/// Which model variants run on which machines. Never changes; any thread.
class ModelSupportConfig {
public:
    /// `includeFallback` merges it with the built-in configuration, if it is one of that name.
    ModelSupportConfig(std::string repoName, std::string repoVersion,
                       std::vector<DeviceSupport> deviceSupports, bool includeFallback = true);

    const std::string& repoName() const { return repoName_; }
    const std::string& repoVersion() const { return repoVersion_; }
    const std::vector<DeviceSupport>& deviceSupports() const { return deviceSupports_; }
    const std::vector<std::string>& knownModels() const { return knownModels_; }
    /// For a machine that belongs to no group.
    const DeviceSupport& defaultSupport() const { return defaultSupport_; }

    /// By the longest identifier that the machine's begins with.
    const ModelSupport& modelSupport(std::string_view machineIdentifier) const;

    /// The file in a model repository; merges like the constructor. Throws platform::JsonError.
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
/// HF_ENDPOINT, else the public model hub.
std::string defaultRemoteEndpoint();
/// Built in, for when no newer one can be had.
const ModelSupportConfig& fallbackModelSupportConfig();
const std::vector<std::string>& knownModels();

} // namespace Constants

namespace ModelUtilities {

/// Nothing: the built-in configuration.
ModelSupport modelSupport(std::string_view machineIdentifier,
                          const std::optional<ModelSupportConfig>& config = std::nullopt);
/// The distinct folders of model variants among paths of a repository, from tiny to large.
std::vector<std::string> formatModelFiles(const std::vector<std::string>& paths);

} // namespace ModelUtilities

} // namespace auralex
