#pragma once

#include <string>

namespace tensyl {

/// Where a set of models stands between its repository and memory.
enum class ModelState {
    unloading,
    unloaded, ///< the first state
    loading,
    loaded,
    prewarming, ///< being made ready for this machine ahead of loading
    prewarmed,
    downloading,
    downloaded,
};

/// "Loaded"; prewarming reads "Specializing".
inline std::string description(ModelState state) {
    constexpr const char* texts[] = {"Unloading",    "Unloaded",    "Loading",     "Loaded",
                                     "Specializing", "Specialized", "Downloading", "Downloaded"};
    return texts[static_cast<int>(state)];
}

/// Whether the state is on its way to another.
inline bool isBusy(ModelState state) { return static_cast<int>(state) % 2 == 0; }

} // namespace tensyl
