#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace lavena {

/// A stretch of a meeting in which one speaker on the others' side talks.
struct SpeakerTurn {
    double start = 0, end = 0; ///< seconds from the start of the meeting or file
    int speaker = 0;           ///< 1 and up

    bool operator==(const SpeakerTurn&) const = default;
};

/// The same as returned by a diarizer or read from a reference file. The label only tells speakers apart.
struct LabelledSegment {
    double start = 0, end = 0;
    std::string label;

    bool operator==(const LabelledSegment&) const = default;
};

namespace SpeakerTurns {

/// Returns the turns sorted by start. Labels become the numbers 1, 2, 3, … in the order in which they first
/// speak. Successive turns of one speaker with a gap of at most `mergeGap` seconds are merged.
std::vector<SpeakerTurn> numbered(const std::vector<LabelledSegment>& segments, double mergeGap);

/// Returns who talks longest in a time span; in a tie, the lower number.
std::optional<int> speaker(double start, double end, const std::vector<SpeakerTurn>& turns);
/// Returns the speaker with the most seconds; in a tie, the lower number.
std::optional<int> longest(const std::map<int, double>& seconds);

/// Renumbers the turns of a new pass over a meeting, so that people keep their numbers from the previous one.
std::vector<SpeakerTurn> relabel(const std::vector<SpeakerTurn>& turns,
                                 const std::vector<SpeakerTurn>& toMatch);

} // namespace SpeakerTurns
} // namespace lavena
