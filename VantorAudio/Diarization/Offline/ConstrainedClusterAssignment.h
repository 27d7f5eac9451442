#pragma once

#include "Platform/Compute/Matrix.h"

#include <span>
#include <vector>

namespace vantor::ConstrainedClusterAssignment {

/// Returns the index of a speaker for each embedding, or -2 if all speakers are taken. Two embeddings of the
/// same window never get the same speaker. `scores` has one row per embedding and one column per speaker;
/// `chunkIndices` holds the window of each embedding.
std::vector<int> assign(const platform::Matrix<double>& scores, std::span<const int> chunkIndices);

} // namespace vantor::ConstrainedClusterAssignment
