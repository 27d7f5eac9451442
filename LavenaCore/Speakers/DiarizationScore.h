#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace lavena {

/// Compares speaker turns with a reference, frame by frame. Only frames count in which the reference has
/// exactly one speaker.
struct DiarizationScore {
    double correct = 0;  ///< share of frames in which the speaker mapped to the reference label talks
    double confused = 0; ///< share in which only others talk
    double missed = 0;   ///< share in which nobody talks
    int referenceSpeakers = 0;
    int foundSpeakers = 0;
    std::map<std::string, int> mapping; ///< reference label to speaker number; unmatched labels are absent

    bool operator==(const DiarizationScore&) const = default;

    /// `step` is the length of a frame in seconds, above 0.
    static DiarizationScore compute(const std::vector<LabelledSegment>& reference,
                                    const std::vector<SpeakerTurn>& hypothesis, double step);

    struct Assignment {
        std::int64_t total = 0;
        std::vector<std::pair<std::size_t, std::size_t>> pairs; ///< row and column
        bool operator==(const Assignment&) const = default;
    };
    /// Pairs rows with columns one to one for the largest sum of cells; cells of 0 are never paired. Exact up
    /// to 8 × 8, greedy beyond that. All rows must have the same length.
    static Assignment bestAssignment(const std::vector<std::vector<std::int64_t>>& matrix);
};

} // namespace lavena
