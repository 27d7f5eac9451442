#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <vector>

/// Reproducible k-means on embeddings brought to length 1: equal input and seed give equal clusters.
namespace vantor::KMeansClustering {

class SeededRNG {
public:
    explicit SeededRNG(std::uint64_t seed = 0) : state_(seed) {}
    std::uint64_t next();
    /// Evenly distributed below `bound`, which must be positive.
    std::uint64_t below(std::uint64_t bound);
    void shuffle(std::vector<std::size_t>& values);

private:
    std::uint64_t state_;
};

struct Clustering {
    std::vector<int> clusters;          ///< one label an embedding
    platform::Matrix<double> centroids; ///< one row a cluster
};

/// With as many clusters as embeddings or more, each embedding is its own cluster and centroid, unchanged.
Clustering clusterWithCentroids(const platform::Matrix<double>& embeddings, int numClusters,
                                int maxIterations, std::uint64_t seed = 0);

/// The tightest of `nInit` runs with the seeds `baseSeed`, `baseSeed` + 1, ...; the earlier of equal ones.
Clustering clusterWithCentroidsNInit(const platform::Matrix<double>& embeddings, int numClusters,
                                     int maxIterations, int nInit, std::uint64_t baseSeed);

} // namespace vantor::KMeansClustering
