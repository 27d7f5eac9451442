#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <span>
#include <vector>

/// Gives each row of a table a column of its own, for the lowest total cost or the highest total score.
namespace vantor::HungarianAssignment {

/// Returns each row's column for the lowest total cost. `costSquare` holds n x n costs, row by row.
std::vector<int> solve(std::span<const std::int64_t> costSquare, int n);

/// Returns each row's column for the highest total score, or -1 if no column is left for the row. Scores are
/// rounded to six decimal places. Those that aren't finite count as the lowest.
std::vector<int> maxScoreAssignment(const platform::Matrix<double>& scores);

} // namespace vantor::HungarianAssignment
