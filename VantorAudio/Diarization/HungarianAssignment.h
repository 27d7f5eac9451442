#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <span>
#include <vector>

/// One-to-one assignment of rows to columns. Equal totals are decided in favour of lower columns.
namespace vantor::HungarianAssignment {

/// The column of each row for the least total cost. `costSquare` holds n x n costs, row by row.
std::vector<int> solve(std::span<const std::int64_t> costSquare, int n);

/// The column of each row for the greatest total score, exact to a millionth; -1 for a row without a column.
/// A score that isn't finite counts as less than every finite one.
std::vector<int> maxScoreAssignment(const platform::Matrix<double>& scores);

} // namespace vantor::HungarianAssignment
