#pragma once

#include <optional>

namespace vantor {

/// How many speakers a recording may have: 1 <= minSpeakers <= maxSpeakers.
struct SpeakerCountConstraints {
    std::optional<int> numSpeakers; ///< set when exactly one count is left
    int minSpeakers = 1;
    int maxSpeakers = 1;

    /// Brings the wishes into line with each other and with the number of embeddings.
    static SpeakerCountConstraints resolve(int numEmbeddings, std::optional<int> numSpeakers,
                                           std::optional<int> minSpeakers, std::optional<int> maxSpeakers);

    bool operator==(const SpeakerCountConstraints&) const = default;
};

} // namespace vantor
