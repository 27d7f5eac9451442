#pragma once

#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Speakers/SpeakerTurns.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace lavena {

/// Who speaks when in a meeting, apart from the user, as far as that is known.
struct MeetingSpeakers {
    std::vector<SpeakerTurn> turns; ///< sorted by start
    double coveredUntil = 0;        ///< seconds of the meeting whose speakers are known
    std::unordered_map<std::int64_t, std::vector<TimedWord>> words; ///< words of each segment, by its id
    std::map<int, std::string> names; ///< names typed by the user, by speaker number

    MeetingSpeakers() = default;
    /// Sorts the turns.
    MeetingSpeakers(std::vector<SpeakerTurn> turns, double coveredUntil,
                    std::unordered_map<std::int64_t, std::vector<TimedWord>> words,
                    std::map<int, std::string> names);
    bool operator==(const MeetingSpeakers&) const = default;

    bool isIdentified() const { return !turns.empty(); }

    /// A part of a segment that one speaker says.
    struct Piece {
        double start = 0, end = 0;
        std::optional<int> speaker; ///< empty for the user (see Segment::speaker) and an unknown speaker
        std::string text;
        bool operator==(const Piece&) const = default;
    };
    /// Splits a segment between its speakers, in order of time. Never returns an empty list.
    std::vector<Piece> pieces(const Segment& segment) const;

    /// A piece with its segment, as listed in a transcript.
    struct Row {
        struct ID {
            std::int64_t segment = 0;
            std::size_t piece = 0;
            auto operator<=>(const ID&) const = default;
        };
        ID id;
        Segment segment;
        Piece piece;
        bool operator==(const Row&) const = default;
    };
    std::vector<Row> rows(const std::vector<Segment>& segments) const;

    /// How much one speaker says.
    struct Summary {
        int speaker = 0;
        int pieces = 0;     ///< number of pieces (see Piece) that the speaker says
        double seconds = 0; ///< how long the speaker talks in total
        std::string first;  ///< text of the speaker's first piece
        bool operator==(const Summary&) const = default;
    };
    /// Returns a summary of each speaker who occurs in a piece, sorted by number.
    std::vector<Summary> summaries(const std::vector<Segment>& segments) const;

private:
    std::optional<int> speaker(double from, double to) const;
    std::vector<std::optional<int>> speakersOf(std::span<const TimedWord> spoken) const;
};

/// Returns the entries of `typed` that differ from the stored names. An empty value removes a name.
std::map<int, std::optional<std::string>> changedNames(std::map<int, std::optional<std::string>> typed,
                                                       const std::map<int, std::string>& stored);

} // namespace lavena
