#pragma once

#include "Platform/Compute/Matrix.h"

#include <vector>

/// Groups embeddings into first speaker clusters: the start from which VBxClustering goes on.
namespace vantor::AHCClustering {

/// One label an embedding, numbered from 0 in order of first appearance. Clusters whose centroids are at most
/// `threshold` apart are one; embeddings count by their direction, so distances lie within [0, 2]. When the
/// distances can't be told, each embedding is a cluster of its own.
std::vector<int> cluster(const platform::Matrix<double>& embeddingFeatures, double threshold);

} // namespace vantor::AHCClustering
