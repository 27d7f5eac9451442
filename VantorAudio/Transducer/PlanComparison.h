#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"

#include <string>

namespace vantor {

/// The ways to cut a long recording into windows. The letters are for the log.
enum class WindowPlan : char {
    atPauses = 'A',   ///< windows start in pauses
    withWarmup = 'B', ///< the same, but the decoder also gets some sound from before them: a warm-up
    regular = 'C',    ///< windows start at regular distances
};

/// Compares the plans by the tokens that each yields for the same stretch of a recording.
struct PlanComparison {
    struct Statistics {
        int count = 0; ///< number of tokens
        float confidenceSum = 0;
        void add(const RecognizedTokens& tokens);
        float confidence() const; ///< mean confidence; minus infinity without tokens
    };
    Statistics atPauses, withWarmup, regular;
    int commonTokens = 0; ///< number of tokens that both `atPauses` and `regular` have

    /// Counts the `tokens` that are also in `others`, at most half of `overlapSeconds` earlier or later.
    static int countCommonTokens(const RecognizedTokens& tokens, const RecognizedTokens& others,
                                 double overlapSeconds);

    /// Returns the best plan: `atPauses`, unless its tokens seem to lack words or to have invented ones.
    WindowPlan best() const;
    std::string description() const;

private:
    /// Returns `count` divided by the number of tokens of `atPauses`, or 1 if it has none.
    float relativeToAtPauses(int count) const {
        return atPauses.count > 0 ? float(count) / float(atPauses.count) : 1;
    }
};

} // namespace vantor
