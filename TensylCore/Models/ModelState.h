#pragma once

#include <string_view>

namespace tensyl {

/// Where a set of models stands between the network and memory.
enum class ModelState {
    unloading,
    unloaded,
    loading,
    loaded,
    prewarming,
    prewarmed,
    downloading,
    downloaded
};

constexpr std::string_view description(ModelState state) {
    constexpr std::string_view texts[] = {"Unloading",    "Unloaded",    "Loading",     "Loaded",
                                          "Specializing", "Specialized", "Downloading", "Downloaded"};
    return texts[static_cast<int>(state)];
}

/// Whether it is on its way to another state.
constexpr bool isBusy(ModelState state) { return static_cast<int>(state) % 2 == 0; }

} // namespace tensyl
