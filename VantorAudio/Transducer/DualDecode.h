#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"

#include <string>

namespace vantor {

/// Compares what the same stretch of a recording gave with three ways to place the windows: at pauses (A), at
/// pauses with sound from before them (B), and at regular distances (C).
struct DualDecodeProbe {
    struct Reading {
        int count = 0;
        float confidenceSum = 0;
        void add(const HeardTokens& tokens);
        float confidence() const; ///< the mean; minus infinity without tokens
    };
    Reading a, b, c;
    int agreeing = 0; ///< tokens of A that C heard too

    /// Counts the tokens that both heard at nearly the same time.
    static int agreement(const HeardTokens& a, const HeardTokens& c, double overlapSeconds);

    float shareOfA(int count) const { return a.count > 0 ? float(count) / float(a.count) : 1; }
    /// C where it heard clearly more of the same; B where it heard somewhat less, but surer; else A.
    char chosen() const;
    std::string description() const;
};

} // namespace vantor
