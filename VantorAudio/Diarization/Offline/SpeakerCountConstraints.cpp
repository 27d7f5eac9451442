#include "VantorAudio/Diarization/Offline/SpeakerCountConstraints.h"

#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

SpeakerCountConstraints SpeakerCountConstraints::resolve(int numEmbeddings, std::optional<int> numSpeakers,
                                                         std::optional<int> minSpeakers,
                                                         std::optional<int> maxSpeakers) {
    static const AppLogger logger("SpeakerCountConstraints");
    const auto bounded = [&](int count) { return std::max(1, std::min(count, numEmbeddings)); };
    const int most = bounded(numSpeakers.value_or(maxSpeakers.value_or(numEmbeddings)));
    int least = bounded(numSpeakers.value_or(minSpeakers.value_or(1)));
    if (most < least) {
        logger.warning(fmt::format("minSpeakers ({}) > maxSpeakers ({}); clamping minSpeakers to {}", least,
                                   most, most));
        least = most;
    }
    const std::optional<int> exact = least == most ? std::optional(least) : std::nullopt;
    logger.debug(fmt::format("Resolved constraints: numSpeakers={}, min={}, max={}",
                             exact ? fmt::to_string(*exact) : "nil", least, most));
    return {exact, least, most};
}

} // namespace vantor
