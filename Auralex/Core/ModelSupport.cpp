#include "Auralex/Core/ModelSupport.h"

#include "Auralex/Models/Logging.h"
#include "Auralex/Models/ModelVariant.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Runtime/Collections.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <set>
#include <unordered_set>
#include <utility>

namespace auralex {

using platform::Json;
using platform::JsonRecord;

namespace {

/// The name of the built-in configuration. It belongs to the repository "auralex-coreml".
constexpr std::string_view builtInConfigName = "auralex-coreml-fallback";

/// Returns the names of both lists in the same order, without duplicates.
std::vector<std::string> joined(std::vector<std::string> first, const std::vector<std::string>& second) {
    first.insert(first.end(), second.begin(), second.end());
    return tensyl::orderedSet(first);
}

/// Combines the groups of machines from a repository with the built-in ones. Two groups match if they share a
/// machine identifier. Each remote group also gets the models that the first matching built-in group
/// supports. Built-in groups without a match are appended.
std::vector<DeviceSupport> merged(std::vector<DeviceSupport> remote,
                                  const std::vector<DeviceSupport>& fallback) {
    const auto shareIdentifier = [](const DeviceSupport& a, const DeviceSupport& b) {
        return std::find_first_of(a.identifiers.begin(), a.identifiers.end(), b.identifiers.begin(),
                                  b.identifiers.end()) != a.identifiers.end();
    };
    const std::size_t remoteCount = remote.size();
    for (DeviceSupport& group : remote)
        for (const DeviceSupport& builtIn : fallback)
            if (shareIdentifier(builtIn, group)) {
                group.models.supported = joined(std::move(group.models.supported), builtIn.models.supported);
                break;
            }
    for (const DeviceSupport& builtIn : fallback)
        if (std::none_of(remote.begin(), remote.begin() + remoteCount,
                         [&](const DeviceSupport& group) { return shareIdentifier(builtIn, group); }))
            remote.push_back(builtIn);
    return remote;
}

} // namespace

ModelSupportConfig::ModelSupportConfig(std::string repoName, std::string repoVersion,
                                       std::vector<DeviceSupport> deviceSupports, bool includeFallback)
    : repoName_(std::move(repoName)),
      repoVersion_(std::move(repoVersion)),
      deviceSupports_(std::move(deviceSupports)) {
    // The name of the built-in configuration contains that of its repository.
    const bool hasBuiltInConfig = builtInConfigName.find(repoName_) != builtInConfigName.npos;
    if (includeFallback && hasBuiltInConfig)
        deviceSupports_ =
            merged(std::move(deviceSupports_), Constants::fallbackModelSupportConfig().deviceSupports());
    for (const DeviceSupport& group : deviceSupports_)
        knownModels_ = joined(std::move(knownModels_), group.models.supported);
    defaultSupport_.models = {.defaultModel = "openai_whisper-base", .supported = knownModels_};
    // In each group, the known models that it doesn't support are disabled.
    for (DeviceSupport& group : deviceSupports_) {
        const std::unordered_set<std::string> supported(group.models.supported.begin(),
                                                        group.models.supported.end());
        group.models.disabled.clear();
        std::copy_if(knownModels_.begin(), knownModels_.end(), std::back_inserter(group.models.disabled),
                     [&](const std::string& name) { return !supported.count(name); });
    }
}

const ModelSupport& ModelSupportConfig::modelSupport(std::string_view machineIdentifier) const {
    const DeviceSupport* best = nullptr;
    std::size_t longest = 0;
    for (const DeviceSupport& group : deviceSupports_)
        for (const std::string& identifier : group.identifiers)
            if (machineIdentifier.starts_with(identifier) && (!best || identifier.size() > longest)) {
                best = &group;
                longest = identifier.size();
            }
    if (!best) {
        Logging::info(fmt::format("No device support found for {}, using default", machineIdentifier));
        return defaultSupport_.models;
    }
    Logging::debug(fmt::format("Matched {} to devices: {}", machineIdentifier, best->identifiers));
    return best->models;
}

ModelSupportConfig ModelSupportConfig::fromJson(const Json& json) {
    const JsonRecord record(json);
    std::vector<DeviceSupport> groups;
    for (const JsonRecord& group : record.records("device_support")) {
        const JsonRecord models = group.record("models");
        groups.push_back({.chips = group.optional<std::string>("chips"),
                          .identifiers = group.required<std::vector<std::string>>("identifiers"),
                          .models = {.defaultModel = models.required<std::string>("default"),
                                     .supported = models.required<std::vector<std::string>>("supported")}});
    }
    return {record.required<std::string>("name"), record.required<std::string>("version"), std::move(groups)};
}

Json ModelSupportConfig::toJson() const {
    Json::Array groups;
    for (const DeviceSupport& group : deviceSupports_) {
        Json::Object members;
        if (group.chips) members.emplace_back("chips", *group.chips);
        members.emplace_back("identifiers", group.identifiers);
        members.emplace_back("models", Json::object({{"default", group.models.defaultModel},
                                                     {"supported", group.models.supported}}));
        groups.push_back(std::move(members));
    }
    return Json::object(
        {{"name", repoName_}, {"version", repoVersion_}, {"device_support", std::move(groups)}});
}

namespace Constants {

std::string defaultRemoteEndpoint() { return tensyl::HubApi().endpoint(); }

const ModelSupportConfig& fallbackModelSupportConfig() {
    static const std::vector<std::string> phoneModels = {"openai_whisper-tiny",
                                                         "openai_whisper-tiny.en",
                                                         "openai_whisper-base",
                                                         "openai_whisper-base.en",
                                                         "openai_whisper-small",
                                                         "openai_whisper-small.en",
                                                         "openai_whisper-large-v2_949MB",
                                                         "openai_whisper-large-v2_turbo_955MB",
                                                         "openai_whisper-large-v3_947MB",
                                                         "openai_whisper-large-v3_turbo_954MB",
                                                         "distil-whisper_distil-large-v3_594MB",
                                                         "distil-whisper_distil-large-v3_turbo_600MB",
                                                         "openai_whisper-large-v3-v20240930_626MB",
                                                         "openai_whisper-large-v3-v20240930_turbo_632MB"};
    static const ModelSupportConfig config(
        std::string(builtInConfigName), /*repoVersion=*/"0.4",
        {
            {.chips = "A12, A13, S9, S10",
             .identifiers = {"iPhone11", "iPhone12", "iPad12,1", "iPad12,2", "Watch7", "Watch8"},
             .models = {.defaultModel = "openai_whisper-tiny",
                        .supported = {"openai_whisper-base", "openai_whisper-base.en", "openai_whisper-tiny",
                                      "openai_whisper-tiny.en"}}},
            {.chips = "A16, A17 Pro, A18",
             .identifiers = {"iPhone15", "iPhone16", "iPhone17", "iPad15,7", "iPad15,8", "iPad16,1",
                             "iPad16,2"},
             .models = {.defaultModel = "openai_whisper-base", .supported = phoneModels}},
            {.chips = "M1",
             .identifiers = {"MacBookPro17,1", "MacBookPro18,1", "MacBookPro18,2", "MacBookPro18,3",
                             "MacBookPro18,4", "MacBookAir10,1", "Macmini9,1",     "iMac21,1",
                             "iMac21,2",       "Mac13",          "iPad13,4",       "iPad13,5",
                             "iPad13,6",       "iPad13,7",       "iPad13,8",       "iPad13,9",
                             "iPad13,10",      "iPad13,11",      "iPad13,16",      "iPad13,17"},
             .models = {.defaultModel = "openai_whisper-large-v3-v20240930_626MB",
                        .supported = {"openai_whisper-tiny", "openai_whisper-tiny.en", "openai_whisper-base",
                                      "openai_whisper-base.en", "openai_whisper-small",
                                      "openai_whisper-small.en", "openai_whisper-large-v2",
                                      "openai_whisper-large-v2_949MB", "openai_whisper-large-v3",
                                      "openai_whisper-large-v3_947MB", "distil-whisper_distil-large-v3",
                                      "distil-whisper_distil-large-v3_594MB",
                                      "openai_whisper-large-v3-v20240930_626MB"}}},
            // Longer identifiers win, so "iPad15" doesn't include "iPad15,7" from the group for A16 to A18.
            {.chips = "M2, M3, M4",
             .identifiers = {"Mac14", "Mac15", "Mac16", "iPad14,3", "iPad14,4", "iPad14,5", "iPad14,6",
                             "iPad14,8", "iPad14,9", "iPad14,10", "iPad14,11", "iPad15", "iPad16"},
             .models = {.defaultModel = "openai_whisper-large-v3-v20240930",
                        .supported = {"openai_whisper-tiny",
                                      "openai_whisper-tiny.en",
                                      "openai_whisper-base",
                                      "openai_whisper-base.en",
                                      "openai_whisper-small",
                                      "openai_whisper-small.en",
                                      "openai_whisper-large-v2",
                                      "openai_whisper-large-v2_949MB",
                                      "openai_whisper-large-v2_turbo",
                                      "openai_whisper-large-v2_turbo_955MB",
                                      "openai_whisper-large-v3",
                                      "openai_whisper-large-v3_947MB",
                                      "openai_whisper-large-v3_turbo",
                                      "openai_whisper-large-v3_turbo_954MB",
                                      "distil-whisper_distil-large-v3",
                                      "distil-whisper_distil-large-v3_594MB",
                                      "distil-whisper_distil-large-v3_turbo",
                                      "distil-whisper_distil-large-v3_turbo_600MB",
                                      "openai_whisper-large-v3-v20240930",
                                      "openai_whisper-large-v3-v20240930_turbo",
                                      "openai_whisper-large-v3-v20240930_626MB",
                                      "openai_whisper-large-v3-v20240930_turbo_632MB"}}},
            {.chips = "A14",
             .identifiers = {"iPhone13", "iPad13,1", "iPad13,2", "iPad13,18", "iPad13,19"},
             .models = {.defaultModel = "openai_whisper-base",
                        .supported = {"openai_whisper-tiny", "openai_whisper-tiny.en", "openai_whisper-base",
                                      "openai_whisper-base.en", "openai_whisper-small",
                                      "openai_whisper-small.en"}}},
            {.chips = "A15",
             .identifiers = {"iPhone14", "iPad14,1", "iPad14,2"},
             .models = {.defaultModel = "openai_whisper-base", .supported = phoneModels}},
        },
        /*includeFallback=*/false);
    return config;
}

const std::vector<std::string>& knownModels() { return fallbackModelSupportConfig().knownModels(); }

} // namespace Constants

namespace ModelUtilities {

ModelSupport modelSupport(std::string_view machineIdentifier,
                          const std::optional<ModelSupportConfig>& config) {
    return (config ? *config : Constants::fallbackModelSupportConfig()).modelSupport(machineIdentifier);
}

// Formats nothing, despite the name: selects the folders of models, and sorts them by size.
std::vector<std::string> formatModelFiles(const std::vector<std::string>& paths) {
    // The names of large models may continue after the size, as in "large-v3_turbo".
    const auto isVariantFolder = [](const std::string& folder) {
        return std::any_of(allModelVariants.begin(), allModelVariants.end(), [&](ModelVariant variant) {
            const std::string_view size = description(variant);
            return folder.ends_with(size) || (size == "large" && folder.find(size) != folder.npos);
        });
    };
    // Returns a number that is greater for larger models: the index of the first variant whose name is a part
    // of the folder's. "tiny.en" also contains "tiny", so both get the same number.
    const auto sizeRank = [](const std::string& folder) {
        const auto variant =
            std::find_if(allModelVariants.begin(), allModelVariants.end(),
                         [&](ModelVariant each) { return folder.find(description(each)) != folder.npos; });
        return variant - allModelVariants.begin();
    };
    std::set<std::pair<std::ptrdiff_t, std::string>> sortedFolders; // without duplicates
    for (const std::string& path : paths) {
        const std::string folder = path.substr(0, path.find('/'));
        if (isVariantFolder(folder)) sortedFolders.emplace(sizeRank(folder), folder);
    }
    std::vector<std::string> names;
    for (const auto& [rank, folder] : sortedFolders) names.push_back(folder);
    return names;
}

} // namespace ModelUtilities

} // namespace auralex
