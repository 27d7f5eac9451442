#pragma once

#include <span>
#include <vector>

namespace vantor {

/// The output of a CTC model. Such a model finds in each frame of the audio either a token (a piece of a
/// word) or the blank, which stands for none. There is one row per frame, with the natural logarithm of each
/// token's probability.
using CtcLogProbs = std::vector<std::vector<float>>;
using CtcRows = std::span<const std::vector<float>>;

/// Finds the tokens of a term in the output of a CTC model. A token may span several frames. Blanks may
/// separate tokens; between two equal tokens, there must be one. The token -1 is a wildcard: it matches
/// anything that lasts a frame or more, and doesn't affect the score. Thread-safe.
namespace CtcDPAlgorithm {

struct Match {
    float score = 0; ///< mean log probability per token
    int startFrame = 0;
    int endFrame = 0; ///< one past the last token
    bool operator==(const Match&) const = default;
};

int nonWildcardCount(std::span<const int> keywordTokens);

/// The best match of a term for each possible end. Element n of each list, from 0 on, describes the best
/// match that ends after n frames. The last of these frames may be blanks after the term's last token.
struct TerminalStates {
    std::vector<float> scores;     ///< sum over the frames, or the lowest float if there is no match
    std::vector<int> starts, ends; ///< the term's first frame, and the one after its last token
    bool operator==(const TerminalStates&) const = default;
};
TerminalStates terminalStates(CtcRows logProbs, std::span<const int> keywordTokens, int blankId);

/// Returns the peaks of the term's score over time that are at least `minScore`. `mergeOverlap` merges
/// matches that overlap or touch.
std::vector<Match> ctcWordSpotMultiple(CtcRows logProbs, std::span<const int> keywordTokens, float minScore,
                                       bool mergeOverlap, int blankId);

} // namespace CtcDPAlgorithm
} // namespace vantor
