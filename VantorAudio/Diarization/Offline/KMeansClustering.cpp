#include "VantorAudio/Diarization/Offline/KMeansClustering.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <utility>

namespace vantor::KMeansClustering {
namespace {

using platform::Matrix;

Matrix<double> normalizeEmbeddings(Matrix<double> embeddings) {
    for (std::size_t i = 0; i < embeddings.rows(); ++i) {
        const double norm = std::sqrt(platform::dotProduct(embeddings.row(i), embeddings.row(i)));
        if (norm > 1e-10) platform::scale(embeddings.row(i), 1 / norm);
    }
    return embeddings;
}

Matrix<double> initializeCentroids(const Matrix<double>& embeddings, std::size_t k, SeededRNG& generator) {
    std::vector<std::size_t> order(embeddings.rows());
    std::iota(order.begin(), order.end(), 0);
    generator.shuffle(order);
    Matrix<double> centroids;
    for (std::size_t i = 0; i < k; ++i) centroids.appendRow(embeddings.row(order[i]));
    return centroids;
}

std::vector<int> assignToCentroids(const Matrix<double>& embeddings, const Matrix<double>& centroids) {
    std::vector<int> labels(embeddings.rows(), 0);
    for (std::size_t i = 0; i < embeddings.rows(); ++i) {
        double best = std::numeric_limits<double>::max();
        for (std::size_t c = 0; c < centroids.rows(); ++c) {
            const double distance = platform::squaredDistance(embeddings.row(i), centroids.row(c));
            if (distance < best) {
                best = distance;
                labels[i] = int(c);
            }
        }
    }
    return labels;
}

Matrix<double> updateCentroids(const Matrix<double>& embeddings, const std::vector<int>& labels,
                               std::size_t k, SeededRNG& generator) {
    Matrix<double> centroids(k, embeddings.columns());
    std::vector<int> members(k, 0);
    for (std::size_t i = 0; i < labels.size(); ++i) {
        platform::addScaled(centroids.row(labels[i]), 1, embeddings.row(i));
        ++members[labels[i]];
    }
    for (std::size_t c = 0; c < k; ++c) {
        if (members[c] > 0) {
            platform::scale(centroids.row(c), 1.0 / members[c]);
        } else {
            // No embedding is near this centroid. Move it to a random embedding.
            const auto source = embeddings.row(generator.below(embeddings.rows()));
            std::copy(source.begin(), source.end(), centroids.row(c).begin());
        }
    }
    return centroids;
}

Clustering run(const Matrix<double>& normalized, std::size_t k, int maxIterations, std::uint64_t seed) {
    platform::checkCancellation();
    SeededRNG generator(seed);
    Clustering result{std::vector<int>(normalized.rows(), 0), initializeCentroids(normalized, k, generator)};
    for (int iteration = 1; iteration <= maxIterations; ++iteration) {
        std::vector<int> labels = assignToCentroids(normalized, result.centroids);
        if (labels == result.clusters) break;
        result.clusters = std::move(labels);
        result.centroids = updateCentroids(normalized, result.clusters, k, generator);
        constexpr int usualIterations = 81; // hardly any clustering needs more
        if (iteration > usualIterations)
            AppLogger("KMeansClustering")
                .warning(fmt::format("K-Means slow convergence at iteration {}", iteration));
    }
    return result;
}

/// Returns how far the embeddings are from their centroids, as the sum of the squared distances.
double inertia(const Matrix<double>& normalized, const Clustering& clustering) {
    double total = 0;
    for (std::size_t i = 0; i < normalized.rows(); ++i)
        total +=
            platform::squaredDistance(normalized.row(i), clustering.centroids.row(clustering.clusters[i]));
    return total;
}

/// Handles the cases that need no iteration.
std::optional<Clustering> trivialClustering(const Matrix<double>& embeddings, int numClusters) {
    const std::size_t count = embeddings.rows();
    if (count == 0 || embeddings.columns() == 0 || numClusters <= 0)
        return Clustering{std::vector<int>(count, 0), {}};
    if (std::size_t(numClusters) < count) return std::nullopt;
    Clustering singletons{std::vector<int>(count), embeddings};
    std::iota(singletons.clusters.begin(), singletons.clusters.end(), 0);
    return singletons;
}

} // namespace

std::uint64_t SeededRNG::next() {
    // The usual constants of a 64-bit linear congruential generator.
    state_ = state_ * 6364136223846793005u + 1442695040888963407u;
    return state_;
}

std::uint64_t SeededRNG::below(std::uint64_t bound) {
    __extension__ using Wide = unsigned __int128;
    // The upper 64 bits of the product are a number below `bound`, but some numbers would come up slightly
    // more often than others. To make all equally likely, draw again if the lower 64 bits are less than the
    // remainder of 2^64 / `bound`.
    const std::uint64_t remainder = (0 - bound) % bound; // 2^64 itself doesn't fit into the type
    Wide product = Wide(next()) * bound;
    while (std::uint64_t(product) < remainder) product = Wide(next()) * bound;
    return std::uint64_t(product >> 64);
}

void SeededRNG::shuffle(std::vector<std::size_t>& values) {
    for (std::size_t i = 0; i + 1 < values.size(); ++i)
        std::swap(values[i], values[i + below(values.size() - i)]);
}

Clustering clusterWithCentroids(const Matrix<double>& embeddings, int numClusters, int maxIterations,
                                std::uint64_t seed) {
    if (auto trivial = trivialClustering(embeddings, numClusters)) return *std::move(trivial);
    return run(normalizeEmbeddings(embeddings), std::size_t(numClusters), maxIterations, seed);
}

Clustering clusterWithCentroidsNInit(const Matrix<double>& embeddings, int numClusters, int maxIterations,
                                     int nInit, std::uint64_t baseSeed) {
    if (auto trivial = trivialClustering(embeddings, numClusters)) return *std::move(trivial);
    const Matrix<double> normalized = normalizeEmbeddings(embeddings);
    Clustering best = run(normalized, std::size_t(numClusters), maxIterations, baseSeed);
    double bestInertia = inertia(normalized, best);
    // If the inertia of the first run isn't finite, any later run with a finite one replaces it.
    if (!std::isfinite(bestInertia)) bestInertia = std::numeric_limits<double>::max();
    for (int attempt = 1; attempt < nInit; ++attempt) {
        Clustering next =
            run(normalized, std::size_t(numClusters), maxIterations, baseSeed + std::uint64_t(attempt));
        const double nextInertia = inertia(normalized, next);
        if (nextInertia < bestInertia) {
            bestInertia = nextInertia;
            best = std::move(next);
        }
    }
    return best;
}

} // namespace vantor::KMeansClustering
