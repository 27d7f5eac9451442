#pragma once

#include "Platform/Models/Float16.h"

#include <cstddef>
#include <limits>
#include <span>

namespace platform {

/// The greatest of a model's scores (logits), and the number that turns scores into probabilities. The
/// probability of score x is exp(x - logSumExp).
struct ScoreSummary {
    float greatest = -std::numeric_limits<float>::infinity();
    std::size_t greatestIndex = 0; ///< the first one if several scores are the greatest
    float logSumExp = -std::numeric_limits<float>::infinity(); ///< NaN if a score is NaN or +infinity
};

/// Summarises the scores, each multiplied by `factor`, in one pass.
ScoreSummary summarizeScores(std::span<const Float16> scores, float factor = 1);

} // namespace platform
