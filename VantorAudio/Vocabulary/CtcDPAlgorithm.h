#pragma once

#include <span>
#include <vector>

namespace vantor {

/// A CTC model's output: one row per frame, with the natural logarithm of each token's probability.
using CtcLogProbs = std::vector<std::vector<float>>;
using CtcRows = std::span<const std::vector<float>>;

/// Finds the tokens of a term in such rows by the rules of CTC: a token may span several frames, and blanks
/// may separate tokens and must separate equal ones. The token -1 is a wildcard for anything of one frame or
/// more, at no cost. Thread-safe.
namespace CtcDPAlgorithm {

struct Match {
    float score = 0; ///< mean per token
    int startFrame = 0;
    int endFrame = 0; ///< one past the last token
    bool operator==(const Match&) const = default;
};

int nonWildcardCount(std::span<const int> keywordTokens);

/// For each frame boundary, from 0 to the number of rows: the best alignment of all tokens that is complete
/// there, with the sum of its scores, or the lowest float if there is none.
struct TerminalStates {
    std::vector<float> scores;
    std::vector<int> starts, ends;
    bool operator==(const TerminalStates&) const = default;
};
TerminalStates terminalStates(CtcRows logProbs, std::span<const int> keywordTokens, int blankId);

/// Returns the local maxima of at least `minScore`. `mergeOverlap` merges those that overlap or touch.
std::vector<Match> ctcWordSpotMultiple(CtcRows logProbs, std::span<const int> keywordTokens, float minScore,
                                       bool mergeOverlap, int blankId);

} // namespace CtcDPAlgorithm
} // namespace vantor
