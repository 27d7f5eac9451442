#pragma once

#include "Platform/Models/MLModelConfiguration.h"

#include <string_view>

namespace tensyl {

constexpr std::string_view description(platform::MLComputeUnits units) {
    constexpr std::string_view texts[] = {"cpuOnly", "cpuAndGPU", "all", "cpuAndNeuralEngine"};
    const auto index = static_cast<unsigned>(units);
    return index < std::size(texts) ? texts[index] : "unknown";
}

/// As people read it.
constexpr std::string_view displayName(platform::MLComputeUnits units) {
    constexpr std::string_view texts[] = {"CPU", "GPU", "All", "Neural Engine"};
    const auto index = static_cast<unsigned>(units);
    return index < std::size(texts) ? texts[index] : "Unknown";
}

} // namespace tensyl
