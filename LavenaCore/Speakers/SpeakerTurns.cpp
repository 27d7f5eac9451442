#include "LavenaCore/Speakers/SpeakerTurns.h"

#include "LavenaCore/Speakers/DiarizationScore.h"
#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

namespace lavena::SpeakerTurns {

namespace {

template<class Spans>
void sortByStart(Spans& spans) {
    std::stable_sort(spans.begin(), spans.end(),
                     [](const auto& a, const auto& b) { return a.start < b.start; });
}

std::vector<int> speakersOf(const std::vector<SpeakerTurn>& turns) {
    std::set<int> speakers;
    for (const SpeakerTurn& turn : turns) speakers.insert(turn.speaker);
    return {speakers.begin(), speakers.end()};
}

std::size_t indexOf(int speaker, const std::vector<int>& speakers) {
    return static_cast<std::size_t>(std::lower_bound(speakers.begin(), speakers.end(), speaker) -
                                    speakers.begin());
}

} // namespace

std::vector<SpeakerTurn> numbered(const std::vector<LabelledSegment>& segments, double mergeGap) {
    std::vector<LabelledSegment> sorted;
    for (const LabelledSegment& segment : segments)
        if (segment.start < segment.end) sorted.push_back(segment);
    sortByStart(sorted);

    std::map<std::string_view, int> numbers;
    std::vector<SpeakerTurn> turns;
    for (const LabelledSegment& segment : sorted) {
        const int speaker =
            numbers.try_emplace(segment.label, static_cast<int>(numbers.size()) + 1).first->second;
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
    return longest(seconds);
}

std::optional<int> longest(const std::map<int, double>& seconds) {
    const auto found = std::max_element(seconds.begin(), seconds.end(),
                                        [](const auto& a, const auto& b) { return a.second < b.second; });
    if (found == seconds.end()) return std::nullopt;
    return found->first;
}

std::vector<SpeakerTurn> relabel(const std::vector<SpeakerTurn>& turns,
                                 const std::vector<SpeakerTurn>& toMatch) {
    if (turns.empty() || toMatch.empty()) return turns;
    const std::vector<int> previous = speakersOf(toMatch), found = speakersOf(turns);

    std::vector<std::vector<std::int64_t>> hundredths(previous.size(),
                                                      std::vector<std::int64_t>(found.size()));
    for (const SpeakerTurn& before : toMatch)
        for (const SpeakerTurn& turn : turns)
            if (turn.start < before.end && before.start < turn.end) {
                const double overlap = std::min(before.end, turn.end) - std::max(before.start, turn.start);
                hundredths[indexOf(before.speaker, previous)][indexOf(turn.speaker, found)] +=
                    platform::numbers::truncated(std::round(overlap * 100)).value_or(0);
            }

    std::map<int, int> numbers;
    for (const auto& [row, column] : DiarizationScore::bestAssignment(hundredths).pairs)
        numbers[found[column]] = previous[row];
    std::vector<SpeakerTurn> sorted = turns;
    sortByStart(sorted);
    int next = previous.back() + 1;
    for (const SpeakerTurn& turn : sorted)
        if (numbers.try_emplace(turn.speaker, next).second) ++next;

    std::vector<SpeakerTurn> result = turns;
    for (SpeakerTurn& turn : result) turn.speaker = numbers.at(turn.speaker);
    return result;
}

} // namespace lavena::SpeakerTurns
