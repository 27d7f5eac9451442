#pragma once

#include <optional>

namespace vantor {

/// How many speakers a recording may have: 1 <= minSpeakers <= maxSpeakers.
struct SpeakerCountConstraints {
    std::optional<int> numSpeakers; ///< set if only one count is possible
    int minSpeakers = 1;
    int maxSpeakers = 1;

    /// Turns the requested counts into valid ones. `numSpeakers` overrides minimum and maximum. No count
    /// exceeds the number of embeddings. A minimum above the maximum is lowered.
    static SpeakerCountConstraints resolve(int numEmbeddings, std::optional<int> numSpeakers,
                                           std::optional<int> minSpeakers, std::optional<int> maxSpeakers);

    bool operator==(const SpeakerCountConstraints&) const = default;
};

} // namespace vantor
