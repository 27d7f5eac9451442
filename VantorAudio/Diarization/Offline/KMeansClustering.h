#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <vector>

/// Reproducible k-means on normalised embeddings: the same input and seed give the same clusters.
namespace vantor::KMeansClustering {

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

/// With at least as many clusters as embeddings, each embedding is its own cluster and centroid, unchanged.
Clustering clusterWithCentroids(const platform::Matrix<double>& embeddings, int numClusters,
                                int maxIterations, std::uint64_t seed = 0);

/// Returns the tightest of `nInit` runs with the seeds `baseSeed`, `baseSeed` + 1, ...; the first on a tie.
Clustering clusterWithCentroidsNInit(const platform::Matrix<double>& embeddings, int numClusters,
                                     int maxIterations, int nInit, std::uint64_t baseSeed);

} // namespace vantor::KMeansClustering
