#pragma once

#include "Platform/Compute/Matrix.h"

#include <vector>

/// Groups embeddings into initial speaker clusters, which VBxClustering then refines.
namespace vantor::AHCClustering {

/// Returns one label per embedding, numbered from 0 in order of first appearance. Clusters whose centroids
/// are at most `threshold` apart are merged; embeddings are normalised first, so distances lie within [0, 2].
/// If the distances can't be computed, each embedding is a cluster of its own.
std::vector<int> cluster(const platform::Matrix<double>& embeddingFeatures, double threshold);

} // namespace vantor::AHCClustering
