#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <vector>

/// Normalises embeddings and groups them by k-means. This method moves k centroids (mean embeddings) until
/// each embedding belongs to the nearest one. The same input and seed always give the same clusters.
namespace vantor::KMeansClustering {

/// A random number generator whose numbers depend only on the seed.
class SeededRNG {
public:
    explicit SeededRNG(std::uint64_t seed = 0) : state_(seed) {}
    std::uint64_t next();
    /// Returns a uniformly distributed number below `bound`, which must be positive.
    std::uint64_t below(std::uint64_t bound);
    void shuffle(std::vector<std::size_t>& values);

private:
    std::uint64_t state_;
};

struct Clustering {
    std::vector<int> clusters;          ///< one label per embedding
    platform::Matrix<double> centroids; ///< one row per cluster
};

/// Groups the embeddings into `numClusters` clusters. If there are at most `numClusters` embeddings, each
/// becomes a cluster of its own, and isn't normalised.
Clustering clusterWithCentroids(const platform::Matrix<double>& embeddings, int numClusters,
                                int maxIterations, std::uint64_t seed = 0);

/// Clusters `nInit` times from random centroids, with the seeds `baseSeed`, `baseSeed` + 1, ... Returns the
/// result whose embeddings are closest to their centroids, or the first of several equally good ones.
Clustering clusterWithCentroidsNInit(const platform::Matrix<double>& embeddings, int numClusters,
                                     int maxIterations, int nInit, std::uint64_t baseSeed);

} // namespace vantor::KMeansClustering
