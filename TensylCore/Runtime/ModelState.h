#pragma once

#include <string>

namespace tensyl {

/// The loading state of a set of models.
enum class ModelState {
    unloading,
    unloaded, ///< the initial state
    loading,
    loaded,
    prewarming, ///< being prepared for this machine before loading
    prewarmed,
    downloading,
    downloaded,
};

/// Returns a text for the user, such as "Loaded". Prewarming is called "Specializing".
inline std::string description(ModelState state) {
    constexpr const char* texts[] = {"Unloading",    "Unloaded",    "Loading",     "Loaded",
                                     "Specializing", "Specialized", "Downloading", "Downloaded"};
    return texts[static_cast<int>(state)];
}

/// Returns whether an operation is in progress. Each operation is listed before its result.
inline bool isBusy(ModelState state) { return static_cast<int>(state) % 2 == 0; }

} // namespace tensyl
