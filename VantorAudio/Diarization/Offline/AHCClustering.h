#pragma once

#include "Platform/Compute/Matrix.h"

#include <vector>

/// Groups embeddings into initial speaker clusters, which VBxClustering then refines. AHC is agglomerative
/// hierarchical clustering: it begins with one cluster per embedding, and merges the closest ones.
namespace vantor::AHCClustering {

/// Returns one label per embedding, numbered from 0 in order of first appearance. Merges clusters whose
/// centroids (mean embeddings) are at most `threshold` apart. The embeddings are normalised first, so
/// distances are between 0 and 2. If the distances can't be computed, each embedding is a cluster of its own.
std::vector<int> cluster(const platform::Matrix<double>& embeddingFeatures, double threshold);

} // namespace vantor::AHCClustering
