#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace lavena {

/// Measures how well a diarizer has found out who speaks when, by comparing its turns with a reference. Time
/// is divided into short frames, of which only those with exactly one speaker in the reference count.
struct DiarizationScore {
    double correct = 0;  ///< share of frames for which the right speaker was found, according to `mapping`
    double confused = 0; ///< share of frames for which only wrong speakers were found
    double missed = 0;   ///< share of frames for which no speaker was found
    int referenceSpeakers = 0;
    int foundSpeakers = 0;
    std::map<std::string, int> mapping; ///< reference label to speaker number; unmatched labels are absent

    bool operator==(const DiarizationScore&) const = default;

    /// `hypothesis` has the turns that the diarizer found. `step` is a frame's length in seconds, above 0.
    static DiarizationScore compute(const std::vector<LabelledSegment>& reference,
                                    const std::vector<SpeakerTurn>& hypothesis, double step);

    /// Pairs of rows and columns of a matrix.
    struct Assignment {
        std::int64_t total = 0;                                 ///< sum of the paired cells
        std::vector<std::pair<std::size_t, std::size_t>> pairs; ///< row and column
        bool operator==(const Assignment&) const = default;
    };
    /// Pairs rows with columns, each at most once, so that the sum of the paired cells is as large as
    /// possible. Cells of 0 are never paired. Up to 8 × 8 cells, the result is exact; beyond that, it is
    /// approximate. All rows must have the same length.
    static Assignment bestAssignment(const std::vector<std::vector<std::int64_t>>& matrix);
};

} // namespace lavena
