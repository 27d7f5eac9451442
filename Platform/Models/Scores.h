#pragma once

#include "Platform/Models/Float16.h"

#include <cstddef>
#include <limits>
#include <span>

namespace platform {

/// What turns the scores that a model gives its choices into probabilities: that of score x is
/// exp(x - logSumExp).
struct ScoreSummary {
    float greatest = -std::numeric_limits<float>::infinity();
    std::size_t greatestAt = 0;                                ///< the first of equals
    float logSumExp = -std::numeric_limits<float>::infinity(); ///< NaN when a score is NaN or +infinity
};

/// Reads the scores once, each multiplied by `factor`.
ScoreSummary summarizeScores(std::span<const Float16> scores, float factor = 1);

} // namespace platform
