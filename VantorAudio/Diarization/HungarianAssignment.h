#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <span>
#include <vector>

/// Assigns rows to columns one to one. Ties go to lower columns.
namespace vantor::HungarianAssignment {

/// Returns each row's column for the least total cost. `costSquare` holds n x n costs, row-major.
std::vector<int> solve(std::span<const std::int64_t> costSquare, int n);

/// Returns each row's column for the greatest total score, exact to a millionth; -1 for a row without a
/// column. Scores that aren't finite rank below all finite ones.
std::vector<int> maxScoreAssignment(const platform::Matrix<double>& scores);

} // namespace vantor::HungarianAssignment
