#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace lavena {

/// Measures how well the speaker turns that were found agree with a reference. Both are divided into short
/// frames and compared frame by frame. Frames count only if the reference has exactly one speaker in them.
struct DiarizationScore {
    double correct = 0;  ///< share of frames in which the right speaker talks, according to `mapping`
    double confused = 0; ///< share of frames in which only other speakers talk
    double missed = 0;   ///< share of frames in which nobody talks
    int referenceSpeakers = 0;
    int foundSpeakers = 0;
    std::map<std::string, int> mapping; ///< reference label to speaker number; unmatched labels are absent

    bool operator==(const DiarizationScore&) const = default;

    /// `step` is the length of a frame in seconds, above 0.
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
