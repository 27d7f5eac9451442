#pragma once

#include <span>
#include <vector>

namespace vantor {

/// What a CTC model makes of a sound: a row a frame, in it the natural logarithm of each token's probability.
using CtcLogProbs = std::vector<std::vector<float>>;
using CtcRows = std::span<const std::vector<float>>;

/// Finds where the tokens of a term can be read in such rows by the rules of CTC: a token may last several
/// frames, blanks may stand between tokens and must between two equal ones. The token -1 stands for anything
/// that lasts a frame or more, and costs nothing. Any thread.
namespace CtcDPAlgorithm {

struct Match {
    float score = 0; ///< a token's mean
    int startFrame = 0;
    int endFrame = 0; ///< behind the last token
    bool operator==(const Match&) const = default;
};

int nonWildcardCount(std::span<const int> keywordTokens);

/// For each frame boundary, 0 to the number of rows: the best reading of all tokens that is complete there,
/// with the sum of its scores. The lowest float where there is none.
struct TerminalStates {
    std::vector<float> scores;
    std::vector<int> starts, ends;
    bool operator==(const TerminalStates&) const = default;
};
TerminalStates terminalStates(CtcRows logProbs, std::span<const int> keywordTokens, int blankId);

/// The best places, each better than those around it, if they score at least `minScore`. `mergeOverlap` makes
/// one of those that touch.
std::vector<Match> ctcWordSpotMultiple(CtcRows logProbs, std::span<const int> keywordTokens, float minScore,
                                       bool mergeOverlap, int blankId);

} // namespace CtcDPAlgorithm
} // namespace vantor
