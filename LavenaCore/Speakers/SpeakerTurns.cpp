#include "LavenaCore/Speakers/SpeakerTurns.h"

#include "LavenaCore/Speakers/DiarizationScore.h"
#include "LavenaCore/Speakers/Spans.h"
#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace lavena::SpeakerTurns {

std::vector<SpeakerTurn> numbered(const std::vector<LabelledSegment>& segments, double mergeGap) {
    std::vector<LabelledSegment> sorted;
    for (const LabelledSegment& segment : segments)
        if (segment.start < segment.end) sorted.push_back(segment);
    Spans::sortByStart(sorted);

    std::map<std::string_view, int> numbers;
    std::vector<SpeakerTurn> turns;
    for (const LabelledSegment& segment : sorted) {
        const int nextNumber = static_cast<int>(numbers.size()) + 1; // if the label is new
        const int speaker = numbers.try_emplace(segment.label, nextNumber).first->second;
        if (!turns.empty() && turns.back().speaker == speaker && segment.start - turns.back().end <= mergeGap)
            turns.back().end = std::max(turns.back().end, segment.end);
        else
            turns.push_back({segment.start, segment.end, speaker});
    }
    return turns;
}

std::optional<int> speaker(double start, double end, const std::vector<SpeakerTurn>& turns) {
    std::map<int, double> seconds;
    for (const SpeakerTurn& turn : turns)
        if (turn.start < end && start < turn.end)
            seconds[turn.speaker] += std::min(end, turn.end) - std::max(start, turn.start);
    return speakerWithMostSeconds(seconds);
}

std::optional<int> speakerWithMostSeconds(const std::map<int, double>& seconds) {
    const auto found = std::max_element(seconds.begin(), seconds.end(),
                                        [](const auto& a, const auto& b) { return a.second < b.second; });
    if (found == seconds.end()) return std::nullopt;
    return found->first;
}

std::vector<SpeakerTurn> relabel(const std::vector<SpeakerTurn>& turns,
                                 const std::vector<SpeakerTurn>& toMatch) {
    if (turns.empty() || toMatch.empty()) return turns;
    const auto previous = Spans::distinct(toMatch, &SpeakerTurn::speaker),
               found = Spans::distinct(turns, &SpeakerTurn::speaker);

    // For each previous speaker (row) and each new one (column): how long their turns overlap, in hundredths
    // of a second.
    std::vector<std::vector<std::int64_t>> overlapHundredths(previous.size(),
                                                             std::vector<std::int64_t>(found.size()));
    for (const SpeakerTurn& before : toMatch)
        for (const SpeakerTurn& turn : turns)
            if (turn.start < before.end && before.start < turn.end) {
                const double overlap = std::min(before.end, turn.end) - std::max(before.start, turn.start);
                overlapHundredths[Spans::indexOf(before.speaker, previous)]
                                 [Spans::indexOf(turn.speaker, found)] +=
                    platform::numbers::truncated(std::round(overlap * 100)).value_or(0);
            }

    std::map<int, int> numbers;
    for (const auto& [row, column] : DiarizationScore::bestAssignment(overlapHundredths).pairs)
        numbers[found[column]] = previous[row];
    std::vector<SpeakerTurn> sorted = turns;
    Spans::sortByStart(sorted);
    // New speakers who match no previous one get the next free numbers. `previous` is sorted.
    int next = previous.back() + 1;
    for (const SpeakerTurn& turn : sorted)
        if (numbers.try_emplace(turn.speaker, next).second) ++next;

    std::vector<SpeakerTurn> result = turns;
    for (SpeakerTurn& turn : result) turn.speaker = numbers.at(turn.speaker);
    return result;
}

} // namespace lavena::SpeakerTurns
