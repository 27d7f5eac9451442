#include "VantorAudio/Diarization/Offline/AHCClustering.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Diarization/Offline/CentroidLinkage.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vantor::AHCClustering {
namespace {

using platform::Matrix;

const AppLogger& logger() {
    static const AppLogger instance("OfflineAHC");
    return instance;
}

Matrix<double> normalizeFeatures(Matrix<double> features) {
    for (std::size_t i = 0; i < features.rows(); ++i) {
        const double squares = platform::dotProduct(features.row(i), features.row(i));
        platform::scale(features.row(i), squares > 0 ? 1 / std::sqrt(squares) : 0);
    }
    return features;
}

double clampDistanceThreshold(double threshold) {
    if (std::isnan(threshold)) {
        logger().warning("Clustering threshold is NaN; disabling AHC merging");
        return 0;
    }
    if (threshold < 0 || threshold > 2)
        logger().warning(fmt::format("Clustering threshold {} outside [0, 2]; clamping",
                                     platform::numbers::toText(threshold, /*keepsPointZero=*/true)));
    return std::clamp(threshold, 0.0, 2.0);
}

/// Turns the tree of merges into clusters. Row i of `merges` describes node `count` + i: first the two nodes
/// that were merged, then the distance between them. Starting at the top, splits each node whose distance is
/// above the threshold. Any other node becomes a cluster of all embeddings below it, even if there are larger
/// distances further down. (A merge moves the centroid, sometimes closer to a third one.)
std::vector<int> assignmentsFromDendrogram(const Matrix<double>& merges, double threshold) {
    const std::size_t count = merges.rows() + 1;
    std::vector<int> labels(count, -1);
    int nextLabel = 0;
    const std::size_t root = count + merges.rows() - 1; // the last merge's node
    std::vector<std::size_t> undecided(1, root), below;
    while (!undecided.empty()) {
        const std::size_t node = undecided.back();
        undecided.pop_back();
        if (node >= count && merges(node - count, 2) > threshold) {
            undecided.push_back(std::size_t(merges(node - count, 0)));
            undecided.push_back(std::size_t(merges(node - count, 1)));
            continue;
        }
        below.assign(1, node);
        while (!below.empty()) {
            const std::size_t member = below.back();
            below.pop_back();
            if (member < count) {
                labels[member] = nextLabel;
            } else {
                below.push_back(std::size_t(merges(member - count, 0)));
                below.push_back(std::size_t(merges(member - count, 1)));
            }
        }
        ++nextLabel;
    }
    return labels;
}

/// Renumbers the labels from 0 in order of first appearance.
std::vector<int> remapClusterIds(std::vector<int> labels) {
    std::vector<int> renumbered(labels.size(), -1);
    int next = 0;
    for (int& label : labels) {
        if (renumbered[label] < 0) renumbered[label] = next++;
        label = renumbered[label];
    }
    return labels;
}

} // namespace

std::vector<int> cluster(const Matrix<double>& embeddingFeatures, double threshold) {
    const std::size_t count = embeddingFeatures.rows();
    if (count <= 1 || embeddingFeatures.columns() == 0) return std::vector<int>(count, 0);

    const Matrix<double> points = normalizeFeatures(embeddingFeatures);
    Matrix<double> merges(count - 1, 4);
    const int status = fastcluster_compute_centroid_linkage(points.values().data(), count, points.columns(),
                                                            merges.values().data(), merges.values().size());
    platform::checkCancellation(); // the call above ends on cancellation, too
    if (status != 0) {
        logger().error(fmt::format("fastcluster failed with status {}", status));
        std::vector<int> singletons(count);
        std::iota(singletons.begin(), singletons.end(), 0);
        return singletons;
    }
    return remapClusterIds(assignmentsFromDendrogram(merges, clampDistanceThreshold(threshold)));
}

} // namespace vantor::AHCClustering
