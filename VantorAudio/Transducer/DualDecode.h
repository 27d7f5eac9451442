#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"

#include <string>

namespace vantor {

/// Compares three ways to place the windows on the same stretch of a recording: at pauses (A), at pauses with
/// sound from before them (B), and at regular distances (C).
struct DualDecodeProbe {
    struct Reading {
        int count = 0;
        float confidenceSum = 0;
        void add(const RecognizedTokens& tokens);
        float confidence() const; ///< the mean; minus infinity without tokens
    };
    Reading a, b, c;
    int commonTokens = 0; ///< tokens of A that C has, too

    /// Counts the tokens that both have at nearly the same time.
    static int countCommonTokens(const RecognizedTokens& a, const RecognizedTokens& c, double overlapSeconds);

    float shareOfA(int count) const { return a.count > 0 ? float(count) / float(a.count) : 1; }
    /// Returns C if it has clearly more of the same tokens, B if it has somewhat fewer, but surer ones,
    /// otherwise A.
    char chosen() const;
    std::string description() const;
};

} // namespace vantor
