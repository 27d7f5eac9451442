#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <vector>

namespace vantor {

/// A run of consecutive elements that two lists have in common.
struct SequenceMatch {
    int leftStartIndex = 0;
    int rightStartIndex = 0;
    int length = 0;
    bool operator==(const SequenceMatch&) const = default;
};

/// Finds what two lists have in common. This shows where to join the tokens of two windows that contain the
/// same sound.
///
/// The lists are vectors or spans. `matcher` gets an element of the first list and one of the second, and
/// returns whether they are equal.
namespace SequenceMatcher {

namespace detail {
template<class List, class Matcher>
bool runsMatch(const List& left, int leftStart, const List& right, int rightStart, int length,
               const Matcher& matcher) {
    return std::equal(left.begin() + leftStart, left.begin() + leftStart + length, right.begin() + rightStart,
                      matcher);
}
} // namespace detail

/// Returns the longest end of `previous` that `current` begins with, of 2 to `maxOverlap` elements. For
/// "a b c" and "b c d", this is "b c".
template<class List, class Matcher = std::equal_to<>>
std::optional<SequenceMatch> findSuffixPrefixMatch(const List& previous, const List& current, int maxOverlap,
                                                   const Matcher& matcher = {}) {
    const int count = int(previous.size());
    for (int length = std::min({count, int(current.size()), maxOverlap}); length >= 2; --length)
        if (detail::runsMatch(previous, count - length, current, 0, length, matcher))
            return SequenceMatch{count - length, 0, length};
    return std::nullopt;
}

/// Returns the longest run of at least 2 elements that both lists have. In `previous`, only the last
/// `maxSearchLength` elements are searched. In `current`, the run must begin within the first
/// `boundarySearchFrames` elements (of any kind, despite the name).
///
/// Among equally long runs, the earliest in `previous` wins, then the earliest in `current`.
template<class List, class Matcher = std::equal_to<>>
std::optional<SequenceMatch> findBoundedSubstringMatch(const List& previous, const List& current,
                                                       int maxSearchLength, int boundarySearchFrames,
                                                       const Matcher& matcher = {}) {
    const int previousCount = int(previous.size()), currentCount = int(current.size());
    const int first = std::max(0, previousCount - maxSearchLength);
    for (int length = std::min(currentCount, maxSearchLength); length >= 2; --length)
        for (int i = first; i <= previousCount - length; ++i)
            for (int j = 0; j <= std::min(currentCount - length, boundarySearchFrames - 1); ++j)
                if (detail::runsMatch(previous, i, current, j, length, matcher))
                    return SequenceMatch{i, j, length};
    return std::nullopt;
}

enum class TieBreak { earliest, latest };
/// Returns the longest run of at least `minLength` elements that is in both lists. Among equally long runs,
/// the earliest or latest in `left` wins, then the earliest in `right`.
template<class List, class Matcher = std::equal_to<>>
std::optional<SequenceMatch> findLongestRun(const List& left, const List& right, int minLength,
                                            TieBreak choice, const Matcher& matcher = {}) {
    const int leftCount = int(left.size()), rightCount = int(right.size());
    for (int length = std::min(leftCount, rightCount); length >= std::max(minLength, 1); --length)
        for (int i = 0; i <= leftCount - length; ++i) {
            const int leftStart = choice == TieBreak::earliest ? i : leftCount - length - i;
            for (int j = 0; j <= rightCount - length; ++j)
                if (detail::runsMatch(left, leftStart, right, j, length, matcher))
                    return SequenceMatch{leftStart, j, length};
        }
    return std::nullopt;
}

/// Returns the elements that both lists have in the same order, possibly with others between them, one match
/// per element. For "a b c d" and "a x c d", these are "a", "c" and "d".
///
/// Time and memory grow with the product of both lengths, so pass only the parts that may overlap.
template<class List, class Matcher = std::equal_to<>>
std::vector<SequenceMatch> findLongestCommonSubsequence(const List& left, const List& right,
                                                        const Matcher& matcher = {}) {
    const std::size_t columns = right.size() + 1;
    std::vector<int> lengths((left.size() + 1) * columns);
    const auto at = [&](std::size_t i, std::size_t j) -> int& { return lengths[i * columns + j]; };
    for (std::size_t i = 1; i <= left.size(); ++i)
        for (std::size_t j = 1; j <= right.size(); ++j)
            at(i, j) = matcher(left[i - 1], right[j - 1]) ? at(i - 1, j - 1) + 1
                                                          : std::max(at(i - 1, j), at(i, j - 1));

    std::vector<SequenceMatch> matches;
    for (std::size_t i = left.size(), j = right.size(); i > 0 && j > 0;) {
        if (matcher(left[i - 1], right[j - 1])) {
            --i;
            --j;
            matches.push_back({.leftStartIndex = int(i), .rightStartIndex = int(j), .length = 1});
        } else if (at(i - 1, j) > at(i, j - 1)) {
            --i;
        } else {
            --j;
        }
    }
    std::ranges::reverse(matches);
    return matches;
}

} // namespace SequenceMatcher
} // namespace vantor
