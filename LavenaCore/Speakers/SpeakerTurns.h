#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace lavena {

/// A stretch of a meeting in which somebody other than the user talks.
struct SpeakerTurn {
    double start = 0, end = 0; ///< seconds from the start of the meeting or file
    int speaker = 0;           ///< the speaker's number, from 1

    bool operator==(const SpeakerTurn&) const = default;
};

/// A stretch in which one speaker talks, from a reference file or from a diarizer, which tells speakers apart
/// by their voices. The label can be any text that differs from speaker to speaker.
struct LabelledSegment {
    double start = 0, end = 0;
    std::string label;

    bool operator==(const LabelledSegment&) const = default;
};

namespace SpeakerTurns {

/// Returns the turns sorted by start, with numbers in place of labels: 1 for the first speaker, 2 for the
/// next, and so on. Successive turns of one speaker are merged if the gap is at most `mergeGap` seconds.
std::vector<SpeakerTurn> numbered(const std::vector<LabelledSegment>& segments, double mergeGap);

/// Returns who talks longest between `start` and `end`, or nothing if nobody talks. In a tie, the lower
/// number wins.
std::optional<int> speaker(double start, double end, const std::vector<SpeakerTurn>& turns);
/// Returns the speaker with the most seconds, or nothing if there is none. In a tie, the lower number wins.
std::optional<int> speakerWithMostSeconds(const std::map<int, double>& seconds);

/// Returns the turns of a new diarization pass, renumbered so that people keep their numbers from `toMatch`.
std::vector<SpeakerTurn> relabel(const std::vector<SpeakerTurn>& turns,
                                 const std::vector<SpeakerTurn>& toMatch);

} // namespace SpeakerTurns
} // namespace lavena
