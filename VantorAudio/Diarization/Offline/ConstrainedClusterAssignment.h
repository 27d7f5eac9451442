#pragma once

#include "Platform/Compute/Matrix.h"

#include <span>
#include <vector>

namespace vantor::ConstrainedClusterAssignment {

/// The speaker (a column of `scores`) of each embedding (a row), so that no two embeddings of one window get
/// the same; -2 for an embedding that is left over. `chunkIndices` names each row's window.
std::vector<int> assign(const platform::Matrix<double>& scores, std::span<const int> chunkIndices);

} // namespace vantor::ConstrainedClusterAssignment
