#pragma once

#include "Platform/Compute/Matrix.h"

#include <span>
#include <vector>

namespace vantor::ConstrainedClusterAssignment {

/// Returns the speaker (column of `scores`) for each embedding (row), never the same one for two embeddings
/// of a window; -2 for an embedding without a speaker. `chunkIndices` holds each row's window.
std::vector<int> assign(const platform::Matrix<double>& scores, std::span<const int> chunkIndices);

} // namespace vantor::ConstrainedClusterAssignment
