#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"

#include <string>

namespace vantor {

/// Compares the results of decoding the same stretch of a recording in three ways. The windows start at
/// pauses (A), at pauses with some sound from before them (B), or at regular distances (C).
struct DualDecodeProbe {
    struct Statistics {
        int count = 0;
        float confidenceSum = 0;
        void add(const RecognizedTokens& tokens);
        float confidence() const; ///< mean confidence; minus infinity without tokens
    };
    Statistics a, b, c;
    int commonTokens = 0; ///< number of A's tokens that C has found, too

    /// Counts the tokens of `a` that `c` has, too, at nearly the same time.
    static int countCommonTokens(const RecognizedTokens& a, const RecognizedTokens& c, double overlapSeconds);

    /// Returns `count` divided by the number of A's tokens, or 1 if A has none.
    float shareOfA(int count) const { return a.count > 0 ? float(count) / float(a.count) : 1; }
    /// Returns the best way, usually 'A'. 'C' wins if it has clearly more tokens, including most of A's, and
    /// about the same confidence. 'B' wins if it has somewhat fewer tokens, but a higher confidence.
    char chosen() const;
    std::string description() const;
};

} // namespace vantor
