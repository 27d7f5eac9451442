#pragma once

#include "Platform/Compute/Matrix.h"

#include <span>
#include <vector>

namespace vantor::ConstrainedClusterAssignment {

constexpr int noSpeaker = -2; ///< stands for no speaker, also in exported files

/// Returns the index of a speaker for each embedding, or `noSpeaker` if all speakers are taken. Two
/// embeddings of the same chunk never get the same speaker. `scores` has one row per embedding and one column
/// per speaker; `chunkIndices` holds the chunk of each embedding.
std::vector<int> assign(const platform::Matrix<double>& scores, std::span<const int> chunkIndices);

} // namespace vantor::ConstrainedClusterAssignment
