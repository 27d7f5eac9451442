#include "VantorAudio/Diarization/Offline/VBxClustering.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Diarization/Offline/KMeansClustering.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

namespace vantor {
namespace {

using platform::Matrix;

/// How strongly the refinement trusts the initial labels at first. With 7, the labelled speaker begins with
/// e^7 (about 1100) times the share of any other.
constexpr double initSmoothing = 7;

const AppLogger& logger() {
    static const AppLogger instance("OfflineVBx");
    return instance;
}

int firstMaximum(std::span<const double> values) {
    return int(std::max_element(values.begin(), values.end()) - values.begin());
}

/// Scales the values to a sum of 1, or makes them equal if their sum isn't positive and finite.
void normalizeShares(std::span<double> values) {
    const double total = platform::sum(values);
    if (total > 0 && std::isfinite(total))
        platform::scale(values, 1 / total);
    else
        std::fill(values.begin(), values.end(), 1.0 / double(values.size()));
}

/// Turns the logarithms of some numbers into each number's share in their sum (the softmax). Returns the
/// logarithm of the sum or, if the sum isn't finite, the largest logarithm.
double softmax(std::span<double> values) {
    const double largest = *std::max_element(values.begin(), values.end());
    for (double& value : values) value = std::exp(value - largest);
    const double total = platform::sum(values);
    normalizeShares(values);
    return total > 0 && std::isfinite(total) ? largest + std::log(total) : largest;
}

/// Runs the refinement until the evidence lower bound changes by less than `epsilon`, at most `maxIterations`
/// times. Fills only `gamma`, `pi` and `elbos` of the result.
///
/// Each speaker is modelled by a normal distribution of features. `phi` holds how much speakers differ in
/// each feature, and `initialGamma` the initial labels: 1 for the embedding's speaker, otherwise 0. `Fa` is
/// the weight of the embeddings' evidence, and `Fb` the strength of the regularisation. In the code, `t` is
/// an embedding, `s` a speaker and `d` a dimension of the features.
VBxOutput runVBx(const Matrix<double>& features, std::vector<double> phi, Matrix<double> initialGamma,
                 int maxIterations, double epsilon, double Fa, double Fb) {
    Matrix<double> shares = std::move(initialGamma);
    const std::size_t count = features.rows(), dimension = features.columns(), speakers = shares.columns();
    for (std::size_t t = 0; t < count; ++t) {
        platform::scale(shares.row(t), initSmoothing);
        softmax(shares.row(t));
    }
    std::vector<double> overallShares(speakers, 1.0 / double(speakers)), elbos;

    // How well a speaker explains an embedding is the sum of three terms: one for the embedding, one for the
    // speaker, and the dot product of their vectors.
    std::vector<double> embeddingTerms(count), speakerTerms(speakers);
    for (double& value : phi) value = value > 1e-12 ? value : 1e-12; // also replaces NaN
    Matrix<double> scaledFeatures = features; // those in which speakers differ more (`phi`) count more
    for (std::size_t t = 0; t < count; ++t) {
        constexpr double ln2Pi = 1.8378770664093453; // the logarithm of 2 * 3.14159...
        const auto row = features.row(t);
        embeddingTerms[t] = -0.5 * (double(dimension) * ln2Pi + platform::dotProduct(row, row));
        for (std::size_t d = 0; d < dimension; ++d) scaledFeatures(t, d) *= std::sqrt(phi[d]);
    }

    const double evidenceRatio = Fa / Fb; // weights of the embeddings' evidence and of the regularisation
    for (int iteration = 0; iteration < maxIterations; ++iteration) {
        platform::checkCancellation();
        std::vector<double> shareSums(speakers, 0);
        for (std::size_t t = 0; t < count; ++t) platform::addScaled(shareSums, 1, shares.row(t));

        // From the current shares, compute each speaker's mean and variance in each dimension.
        Matrix<double> means = platform::multiplyTransposedBy(shares, scaledFeatures);
        double regularization = 0;
        for (std::size_t s = 0; s < speakers; ++s) {
            double squares = 0;
            for (std::size_t d = 0; d < dimension; ++d) {
                const double precision = evidenceRatio * shareSums[s] * phi[d] + 1;
                const double variance = precision <= 1e-12 ? 1e12 : 1 / precision;
                double& mean = means(s, d); // still a weighted sum
                mean = evidenceRatio * variance * mean;
                squares += (mean * mean + variance) * phi[d];
                regularization += std::log(variance) - variance - mean * mean + 1;
            }
            speakerTerms[s] = std::log(std::max(overallShares[s], 1e-8)) - Fa * 0.5 * squares;
        }

        // From the speakers' means and variances, compute their shares in each embedding.
        shares = platform::multiplyByTransposed(scaledFeatures, means);
        double evidence = 0;
        std::fill(overallShares.begin(), overallShares.end(), 0);
        for (std::size_t t = 0; t < count; ++t) {
            const auto row = shares.row(t);            // dot products so far
            for (std::size_t s = 0; s < speakers; ++s) // turns them into logarithms
                row[s] = Fa * (row[s] + embeddingTerms[t]) + speakerTerms[s];
            const double embeddingEvidence = softmax(row); // turns them into shares
            evidence += embeddingEvidence;
            platform::addScaled(overallShares, 1, row);
        }
        normalizeShares(overallShares);

        elbos.push_back(evidence + Fb * 0.5 * regularization);
        if (iteration > 0 && std::abs(elbos[iteration] - elbos[iteration - 1]) < epsilon) break;
    }
    return {.gamma = std::move(shares), .pi = std::move(overallShares), .elbos = std::move(elbos)};
}

} // namespace

int VBxOutput::activeClusterCount() const {
    if (pi.empty()) return numClusters;
    return int(
        std::count_if(pi.begin(), pi.end(), [](double share) { return share > activeClusterEpsilon; }));
}

int VBxOutput::assignedClusterCount() const {
    std::set<int> winners;
    if (gamma.columns() > 0)
        for (std::size_t t = 0; t < gamma.rows(); ++t) winners.insert(firstMaximum(gamma.row(t)));
    return winners.empty() ? activeClusterCount() : int(winners.size()); // empty only without embeddings
}

VBxClustering::VBxClustering(const OfflineDiarizerConfig& config, std::vector<double> psi)
    : Fa_(config.clustering.warmStartFa),
      Fb_(config.clustering.warmStartFb),
      maxIterations_(config.vbx.maxIterations),
      convergenceTolerance_(config.vbx.convergenceTolerance),
      psi_(std::move(psi)) {}

VBxOutput VBxClustering::refine(const Matrix<double>& rhoFeatures,
                                std::span<const int> initialClusters) const {
    const std::size_t count = rhoFeatures.rows(), dimension = rhoFeatures.columns();
    if (count == 0) return {};
    if (dimension == 0) {
        logger().error("VBx received empty feature vectors");
        return {};
    }
    std::vector<double> phi = psi_; // PLDA and VBx use different letters
    if (phi.size() != dimension) {
        logger().warning(fmt::format("PLDA psi dimension ({}) mismatches rho dimension ({}); falling back to "
                                     "identity",
                                     phi.size(), dimension));
        phi.assign(dimension, 1);
    }

    std::map<int, int> histogram;
    for (int label : initialClusters) ++histogram[label];
    const int speakers = std::max(1, int(histogram.size()));
    logger().debug(fmt::format("VBx warm start clusters: {} histogram: {}", speakers, histogram));

    Matrix<double> initialGamma(count, speakers, initialClusters.empty() ? 1.0 / speakers : 0.0);
    for (std::size_t t = 0; t < std::min(count, initialClusters.size()); ++t)
        initialGamma(t, std::clamp(initialClusters[t], 0, speakers - 1)) = 1;

    VBxOutput output = runVBx(rhoFeatures, std::move(phi), std::move(initialGamma), maxIterations_,
                              convergenceTolerance_, Fa_, Fb_);
    const auto [minimum, maximum] = std::minmax_element(output.pi.begin(), output.pi.end());
    logger().debug(
        fmt::format("VBx mixture weights – min: {}, max: {}, count: {}", *minimum, *maximum, speakers));

    for (std::size_t t = 0; t < count; ++t) output.hardClusters.push_back(firstMaximum(output.gamma.row(t)));
    output.numClusters = speakers;
    return output;
}

VBxOutput VBxClustering::applyConstraints(VBxOutput output, const Matrix<double>& trainingEmbeddings,
                                          const std::optional<SpeakerCountConstraints>& constraints) {
    if (!constraints) return output;
    const int minimum = constraints->minSpeakers, maximum = constraints->maxSpeakers;
    const auto isAllowed = [&](int count) { return minimum <= count && count <= maximum; };
    // "Active" speakers have a share in the embeddings that isn't negligible. "Assigned" ones are the most
    // likely speaker of at least one embedding. Both numbers must be allowed.
    const int assigned = output.assignedClusterCount(), active = output.activeClusterCount();
    if (isAllowed(assigned) && isAllowed(active)) return output;
    const int observed = isAllowed(assigned) ? active : assigned;
    const int target = std::clamp(observed, minimum, maximum);

    logger().info(fmt::format("Speaker count {} outside bounds [{}, {}]; re-clustering to {}", observed,
                              minimum, maximum, target));
    auto forced = KMeansClustering::clusterWithCentroidsNInit(
        trainingEmbeddings, target, /*maxIterations=*/100, /*nInit=*/10, /*baseSeed=*/0);
    output.hardClusters = std::move(forced.clusters);
    output.centroids = std::move(forced.centroids);
    output.numClusters = target;
    output.wasAdjusted = true;
    output.originalClusterCount = observed;
    return output;
}

} // namespace vantor
