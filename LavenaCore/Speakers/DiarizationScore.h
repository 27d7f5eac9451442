#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace lavena {

/// How well found speaker turns agree with a reference, frame by frame. Frames in which the reference has
/// nobody or several people talking don't count.
struct DiarizationScore {
    double correct = 0;  ///< share of frames in which the speaker mapped to the reference label talks
    double confused = 0; ///< in which only others talk
    double missed = 0;   ///< in which nobody talks
    int referenceSpeakers = 0;
    int foundSpeakers = 0;
    std::map<std::string, int>
        mapping; ///< reference label to found number; labels without a partner are absent

    bool operator==(const DiarizationScore&) const = default;

    /// `step` is the length of a frame in seconds, above 0.
    static DiarizationScore compute(const std::vector<LabelledSegment>& reference,
                                    const std::vector<SpeakerTurn>& hypothesis, double step);

    struct Assignment {
        std::int64_t total = 0;
        std::vector<std::pair<std::size_t, std::size_t>> pairs; ///< row and column
        bool operator==(const Assignment&) const = default;
    };
    /// Pairs rows with columns one to one for the largest sum of cells; cells of 0 pair nobody. Exact up to
    /// 8 × 8, beyond that the largest cell goes first. All rows have the same length.
    static Assignment bestAssignment(const std::vector<std::vector<std::int64_t>>& matrix);
};

} // namespace lavena
