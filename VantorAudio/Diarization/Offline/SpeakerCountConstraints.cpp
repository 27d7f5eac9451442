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
    const int maximum = bounded(numSpeakers.value_or(maxSpeakers.value_or(numEmbeddings)));
    int minimum = bounded(numSpeakers.value_or(minSpeakers.value_or(1)));
    if (maximum < minimum) {
        logger.warning(fmt::format("minSpeakers ({}) > maxSpeakers ({}); clamping minSpeakers to {}", minimum,
                                   maximum, maximum));
        minimum = maximum;
    }
    const std::optional<int> exact = minimum == maximum ? std::optional(minimum) : std::nullopt;
    logger.debug(fmt::format("Resolved constraints: numSpeakers={}, min={}, max={}",
                             exact ? fmt::to_string(*exact) : "nil", minimum, maximum));
    return {exact, minimum, maximum};
}

} // namespace vantor
