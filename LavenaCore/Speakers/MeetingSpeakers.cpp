#include "LavenaCore/Speakers/MeetingSpeakers.h"

#include "LavenaCore/Speakers/Spans.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <tuple>

namespace lavena {

namespace {

using platform::text::Space;

/// How many turns are examined, going back from a given time, to find who talks. This keeps it fast in long
/// meetings. Earlier turns have usually ended long before.
constexpr std::size_t maxExaminedTurns = 16;
constexpr double shortestWordSeconds = 0.01; // assumed for words without a duration
constexpr double aroundWordSeconds = 0.5;    // how far around a word to look if nobody talks during it

std::string normalized(std::string_view text) {
    return platform::text::joined(platform::text::splitAtSpace(text, Space::unicode), " ");
}

/// Joins words without adding spaces, as they include their own.
std::string joined(std::span<const TimedWord> words) {
    std::string text;
    for (const TimedWord& word : words) text += word.text;
    return text;
}

} // namespace

MeetingSpeakers::MeetingSpeakers(std::vector<SpeakerTurn> givenTurns, double givenCoveredUntil,
                                 std::unordered_map<std::int64_t, std::vector<TimedWord>> givenWords,
                                 std::map<int, std::string> givenNames)
    : turns(std::move(givenTurns)),
      coveredUntil(givenCoveredUntil),
      words(std::move(givenWords)),
      names(std::move(givenNames)) {
    Spans::sortByStart(turns);
}

std::optional<int> MeetingSpeakers::speaker(double from, double to) const {
    if (!(from < to)) return std::nullopt;
    const auto firstLater = std::partition_point(turns.begin(), turns.end(),
                                                 [to](const SpeakerTurn& turn) { return turn.start < to; });
    // Add up how long each speaker talks, going back from the latest turn for at most `maxExaminedTurns`.
    const auto count = std::min(maxExaminedTurns, static_cast<std::size_t>(firstLater - turns.begin()));
    std::map<int, double> seconds;
    for (auto turn = firstLater; turn != firstLater - static_cast<std::ptrdiff_t>(count);) {
        --turn;
        if (turn->end > from) seconds[turn->speaker] += std::min(to, turn->end) - std::max(from, turn->start);
    }
    return SpeakerTurns::speakerWithMostSeconds(seconds);
}

std::vector<std::optional<int>> MeetingSpeakers::speakersOf(std::span<const TimedWord> spoken) const {
    std::vector<std::optional<int>> speakers;
    for (const TimedWord& word : spoken) {
        std::optional<int> found;
        if (word.start < coveredUntil) {
            found = speaker(word.start, std::max(word.end, word.start + shortestWordSeconds));
            const double middle = (word.start + word.end) / 2;
            if (!found) found = speaker(middle - aroundWordSeconds, middle + aroundWordSeconds);
        }
        speakers.push_back(found);
    }
    // A word in a gap between turns gets the speaker of the word before it, or else of the word after it.
    // Words after `coveredUntil` stay without a speaker.
    const auto fill = [&](std::size_t word, std::optional<int>& neighbour) {
        if (speakers[word])
            neighbour = speakers[word];
        else if (spoken[word].start < coveredUntil)
            speakers[word] = neighbour;
    };
    std::optional<int> earlier, later;
    for (std::size_t word = 0; word < spoken.size(); ++word) fill(word, earlier);
    for (std::size_t word = spoken.size(); word-- > 0;) fill(word, later);
    return speakers;
}

std::vector<MeetingSpeakers::Piece> MeetingSpeakers::pieces(const Segment& segment) const {
    // Returns the segment as a single piece.
    const auto whole = [&](std::optional<int> number) {
        return std::vector<Piece>{{segment.start, segment.end, number, segment.text}};
    };
    if (segment.speaker == Speaker::me || turns.empty()) return whole(std::nullopt);

    const auto found = words.find(segment.id);
    const std::span<const TimedWord> spoken =
        found != words.end() ? found->second : std::span<const TimedWord>();
    // Without words that make up its text, the segment can't be split.
    if (spoken.empty() || !platform::text::equal(normalized(joined(spoken)), normalized(segment.text)))
        return whole(speaker(segment.start, std::min(coveredUntil, segment.end)));

    const auto speakers = speakersOf(spoken);
    std::vector<Piece> pieces;
    for (std::size_t begin = 0, end; begin < spoken.size(); begin = end) {
        end = begin + 1;
        while (end < spoken.size() && speakers[end] == speakers[begin]) ++end;
        const std::string text = joined(spoken.subspan(begin, end - begin));
        const std::string_view trimmed = platform::text::trimmed(text, Space::blanksAndBreaks);
        if (!trimmed.empty())
            pieces.push_back(
                {spoken[begin].start, spoken[end - 1].end, speakers[begin], std::string(trimmed)});
    }
    return pieces.empty() ? whole(std::nullopt) : pieces;
}

std::vector<MeetingSpeakers::Row> MeetingSpeakers::rows(const std::vector<Segment>& segments) const {
    std::vector<Row> rows;
    for (const Segment& segment : segments) {
        std::size_t index = 0;
        for (Piece& piece : pieces(segment))
            rows.push_back({{segment.id, index++}, segment, std::move(piece)});
    }
    return rows;
}

std::vector<MeetingSpeakers::Summary> MeetingSpeakers::summaries(const std::vector<Segment>& segments) const {
    std::vector<const Segment*> sorted;
    for (const Segment& segment : segments) sorted.push_back(&segment);
    std::sort(sorted.begin(), sorted.end(), [](const Segment* a, const Segment* b) {
        return std::tie(a->start, a->id) < std::tie(b->start, b->id);
    });
    std::map<int, Summary> summaries;
    for (const Segment* segment : sorted)
        for (Piece& piece : pieces(*segment)) {
            if (!piece.speaker) continue;
            const auto [entry, isFirst] = summaries.try_emplace(*piece.speaker);
            Summary& summary = entry->second;
            if (isFirst) summary = {*piece.speaker, 0, 0, std::move(piece.text)};
            ++summary.pieces;
            summary.seconds += std::max(piece.end - piece.start, 0.0);
        }
    std::vector<Summary> result;
    for (auto& [speaker, summary] : summaries) result.push_back(std::move(summary));
    return result;
}

std::map<int, std::optional<std::string>> changedNames(std::map<int, std::optional<std::string>> typed,
                                                       const std::map<int, std::string>& stored) {
    std::erase_if(typed, [&](const auto& entry) {
        const auto& [speaker, typedName] = entry;
        const auto found = stored.find(speaker);
        const auto storedName = found != stored.end() ? std::optional(found->second) : std::nullopt;
        return typedName == storedName;
    });
    return typed;
}

} // namespace lavena
