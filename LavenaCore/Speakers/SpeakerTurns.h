#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace lavena {

/// A stretch of a meeting in which one numbered speaker among the others talks.
struct SpeakerTurn {
    double start = 0, end = 0; ///< seconds from the start of the meeting or file
    int speaker = 0;           ///< 1 and up

    bool operator==(const SpeakerTurn&) const = default;
};

/// The same as a diarizer or a reference file gives it: the label only tells one speaker from another.
struct LabelledSegment {
    double start = 0, end = 0;
    std::string label;

    bool operator==(const LabelledSegment&) const = default;
};

namespace SpeakerTurns {

/// Turns by start. Labels get the numbers 1, 2, 3, … in the order in which they first speak; a turn that
/// follows its own speaker's last one within `mergeGap` seconds continues it.
std::vector<SpeakerTurn> numbered(const std::vector<LabelledSegment>& segments, double mergeGap);

/// Who talks longest in a time span; the lower number of equals.
std::optional<int> speaker(double start, double end, const std::vector<SpeakerTurn>& turns);
/// The speaker with the most seconds; the lower number of equals.
std::optional<int> longest(const std::map<int, double>& seconds);

/// Turns of a new pass over a meeting, with the numbers that the previous pass gave the same people.
std::vector<SpeakerTurn> relabel(const std::vector<SpeakerTurn>& turns,
                                 const std::vector<SpeakerTurn>& toMatch);

} // namespace SpeakerTurns
} // namespace lavena
