#include "LavenaCore/Speakers/DiarizationScore.h"

#include "LavenaCore/Speakers/Spans.h"
#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <set>

namespace lavena {

namespace {

/// The most rows or columns for which all pairings are tried. More would take too long.
constexpr std::size_t maxExactSize = 8;

/// Tries all ways to pair rows with columns, and finds the one with the largest sum of cells. In a tie, the
/// first one wins.
class ExhaustiveSearch {
public:
    explicit ExhaustiveSearch(const std::vector<std::vector<std::int64_t>>& matrix)
        : matrix_(matrix), usedColumns_(matrix.front().size()) {}

    DiarizationScore::Assignment best() {
        continueFrom(0);
        return best_;
    }

private:
    void continueFrom(std::size_t row) {
        if (row == matrix_.size()) {
            if (current_.total > best_.total) best_ = current_;
            return;
        }
        continueFrom(row + 1);
        for (std::size_t column = 0; column < usedColumns_.size(); ++column) {
            const std::int64_t cell = matrix_[row][column];
            if (usedColumns_[column] || cell <= 0) continue;
            usedColumns_[column] = true;
            current_.total += cell;
            current_.pairs.emplace_back(row, column);
            continueFrom(row + 1);
            current_.pairs.pop_back();
            current_.total -= cell;
            usedColumns_[column] = false;
        }
    }

    const std::vector<std::vector<std::int64_t>>& matrix_;
    std::vector<bool> usedColumns_;
    DiarizationScore::Assignment current_, best_;
};

/// Goes through the cells, the largest first, and pairs the row and the column of each if both are still
/// free. This is fast, but doesn't always find the best pairs.
DiarizationScore::Assignment greedyAssignment(const std::vector<std::vector<std::int64_t>>& matrix) {
    std::vector<std::pair<std::size_t, std::size_t>> cells;
    for (std::size_t row = 0; row < matrix.size(); ++row)
        for (std::size_t column = 0; column < matrix[row].size(); ++column)
            if (matrix[row][column] > 0) cells.emplace_back(row, column);
    std::stable_sort(cells.begin(), cells.end(),
                     [&](auto a, auto b) { return matrix[a.first][a.second] > matrix[b.first][b.second]; });
    DiarizationScore::Assignment result;
    std::set<std::size_t> rows, columns;
    for (const auto& [row, column] : cells) {
        if (rows.contains(row) || columns.contains(column)) continue;
        rows.insert(row);
        columns.insert(column);
        result.total += matrix[row][column];
        result.pairs.emplace_back(row, column);
    }
    return result;
}

/// A stretch of frames in which one speaker talks.
struct Stretch {
    std::int64_t first, end;
    std::size_t speaker; ///< the speaker's row or column in the matrix
};

/// Returns everybody who talks in the frame.
std::set<std::size_t> speakersAt(std::int64_t frame, const std::vector<Stretch>& stretches) {
    std::set<std::size_t> speakers;
    for (const Stretch& stretch : stretches)
        if (stretch.first <= frame && frame < stretch.end) speakers.insert(stretch.speaker);
    return speakers;
}

} // namespace

DiarizationScore::Assignment
DiarizationScore::bestAssignment(const std::vector<std::vector<std::int64_t>>& matrix) {
    if (matrix.empty() || matrix.front().empty()) return {};
    if (matrix.size() <= maxExactSize && matrix.front().size() <= maxExactSize)
        return ExhaustiveSearch(matrix).best();
    return greedyAssignment(matrix);
}

DiarizationScore DiarizationScore::compute(const std::vector<LabelledSegment>& reference,
                                           const std::vector<SpeakerTurn>& hypothesis, double step) {
    const auto expectedLabels = Spans::distinct(reference, &LabelledSegment::label);
    const auto foundNumbers = Spans::distinct(hypothesis, &SpeakerTurn::speaker);
    double end = 0;
    for (const LabelledSegment& segment : reference) end = std::max(end, segment.end);
    for (const SpeakerTurn& turn : hypothesis) end = std::max(end, turn.end);
    const std::int64_t frames = platform::numbers::truncated(std::ceil(end / step)).value_or(0);

    /// Returns the first frame whose centre is at that time or later.
    const auto frameAt = [&](double seconds) {
        const auto all = std::views::iota(std::int64_t{0}, frames);
        const auto isBefore = [&](std::int64_t frame) {
            return step * (static_cast<double>(frame) + 0.5) < seconds;
        };
        return static_cast<std::int64_t>(std::ranges::partition_point(all, isBefore) - all.begin());
    };
    std::vector<Stretch> expected, found;
    for (const LabelledSegment& segment : reference)
        expected.push_back(
            {frameAt(segment.start), frameAt(segment.end), Spans::indexOf(segment.label, expectedLabels)});
    for (const SpeakerTurn& turn : hypothesis)
        found.push_back({frameAt(turn.start), frameAt(turn.end), Spans::indexOf(turn.speaker, foundNumbers)});

    // The speakers change only where a stretch begins or ends. So all frames between two such changes are
    // counted at once.
    std::set<std::int64_t> changes;
    for (const auto* stretches : {&expected, &found})
        for (const Stretch& stretch : *stretches) changes.insert({stretch.first, stretch.end});
    // For each speaker of the reference (row) and each one found (column): scored frames in which both talk.
    std::vector<std::vector<std::int64_t>> sharedFrames(expectedLabels.size(),
                                                        std::vector<std::int64_t>(foundNumbers.size()));
    std::int64_t scored = 0, missed = 0;
    for (auto change = changes.begin(); change != changes.end(); ++change) {
        const auto next = std::next(change);
        if (next == changes.end()) break;
        const auto rightSpeakers = speakersAt(*change, expected);
        if (rightSpeakers.size() != 1) continue;
        const std::int64_t count = *next - *change;
        scored += count;
        const auto foundSpeakers = speakersAt(*change, found);
        if (foundSpeakers.empty()) missed += count;
        for (const std::size_t column : foundSpeakers) sharedFrames[*rightSpeakers.begin()][column] += count;
    }

    const Assignment assignment = bestAssignment(sharedFrames);
    const auto share = [&](std::int64_t count) {
        return static_cast<double>(count) / static_cast<double>(std::max<std::int64_t>(scored, 1));
    };
    const std::int64_t correct = assignment.total, confused = scored - missed - correct;
    DiarizationScore score{.correct = share(correct),
                           .confused = share(confused),
                           .missed = share(missed),
                           .referenceSpeakers = static_cast<int>(expectedLabels.size()),
                           .foundSpeakers = static_cast<int>(foundNumbers.size()),
                           .mapping = {}};
    for (const auto& [row, column] : assignment.pairs)
        score.mapping[expectedLabels[row]] = foundNumbers[column];
    return score;
}

} // namespace lavena
