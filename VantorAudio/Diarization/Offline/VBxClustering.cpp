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

/// Turns logarithms into shares that add up to 1 (the softmax). Returns the logarithm of the sum before
/// scaling, or the largest value if the sum isn't finite.
double softmax(std::span<double> values) {
    const double largest = *std::max_element(values.begin(), values.end());
    for (double& value : values) value = std::exp(value - largest);
    const double total = platform::sum(values);
    normalizeShares(values);
    return total > 0 && std::isfinite(total) ? largest + std::log(total) : largest;
}

struct Refinement {
    Matrix<double> gamma;
    std::vector<double> pi;
    std::vector<double> elbos;
};

/// Runs the refinement until the evidence lower bound changes by less than `epsilon`, at most `maxIterations`
/// times. `phi` holds how much speakers differ in each feature, and `gamma` the initial labels: 1 for the
/// embedding's speaker, otherwise 0.
Refinement runVBx(const Matrix<double>& features, std::vector<double> phi, Matrix<double> gamma,
                  int maxIterations, double epsilon, double Fa, double Fb) {
    const std::size_t frames = features.rows(), dimension = features.columns(), speakers = gamma.columns();
    for (std::size_t t = 0; t < frames; ++t) {
        platform::scale(gamma.row(t), initSmoothing);
        softmax(gamma.row(t));
    }
    std::vector<double> pi(speakers, 1.0 / double(speakers)), elbos;

    for (double& value : phi) value = value > 1e-12 ? value : 1e-12; // also replaces NaN
    Matrix<double> rho = features;
    std::vector<double> frameConstant(frames);
    for (std::size_t t = 0; t < frames; ++t) {
        constexpr double ln2Pi = 1.8378770664093453; // ln(2 pi)
        const auto row = features.row(t);
        frameConstant[t] = -0.5 * (double(dimension) * ln2Pi + platform::dotProduct(row, row));
        for (std::size_t d = 0; d < dimension; ++d) rho(t, d) *= std::sqrt(phi[d]);
    }

    const double ratio = Fa / Fb;
    std::vector<double> speakerConstant(speakers);
    for (int iteration = 0; iteration < maxIterations; ++iteration) {
        platform::checkCancellation();
        std::vector<double> weight(speakers, 0);
        for (std::size_t t = 0; t < frames; ++t) platform::addScaled(weight, 1, gamma.row(t));

        // From the current shares, compute each speaker's mean (alpha) and variance (invL) in each dimension.
        Matrix<double> alpha = platform::multiplyTransposedBy(gamma, rho);
        double regularization = 0;
        for (std::size_t s = 0; s < speakers; ++s) {
            double quadratic = 0;
            for (std::size_t d = 0; d < dimension; ++d) {
                const double precision = ratio * weight[s] * phi[d] + 1;
                const double invL = precision <= 1e-12 ? 1e12 : 1 / precision;
                const double mean = alpha(s, d) = ratio * invL * alpha(s, d);
                quadratic += (mean * mean + invL) * phi[d];
                regularization += std::log(invL) - invL - mean * mean + 1;
            }
            speakerConstant[s] = std::log(std::max(pi[s], 1e-8)) - Fa * 0.5 * quadratic;
        }

        // From the speakers' means and variances, compute their shares in each embedding.
        gamma = platform::multiplyByTransposed(rho, alpha);
        double evidence = 0;
        std::fill(pi.begin(), pi.end(), 0);
        for (std::size_t t = 0; t < frames; ++t) {
            const auto row = gamma.row(t);
            for (std::size_t s = 0; s < speakers; ++s)
                row[s] = Fa * (row[s] + frameConstant[t]) + speakerConstant[s];
            evidence += softmax(row);
            platform::addScaled(pi, 1, row);
        }
        normalizeShares(pi);

        elbos.push_back(evidence + Fb * 0.5 * regularization);
        if (iteration > 0 && std::abs(elbos[iteration] - elbos[iteration - 1]) < epsilon) break;
    }
    return {std::move(gamma), std::move(pi), std::move(elbos)};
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
    return winners.empty() ? activeClusterCount() : int(winners.size());
}

VBxClustering::VBxClustering(const OfflineDiarizerConfig& config, std::vector<double> psi)
    : Fa_(config.clustering.warmStartFa),
      Fb_(config.clustering.warmStartFb),
      maxIterations_(config.vbx.maxIterations),
      convergenceTolerance_(config.vbx.convergenceTolerance),
      psi_(std::move(psi)) {}

VBxOutput VBxClustering::refine(const Matrix<double>& rhoFeatures,
                                std::span<const int> initialClusters) const {
    const std::size_t frames = rhoFeatures.rows(), dimension = rhoFeatures.columns();
    if (frames == 0) return {};
    if (dimension == 0) {
        logger().error("VBx received empty feature vectors");
        return {};
    }
    std::vector<double> phi = psi_;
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

    Matrix<double> initialGamma(frames, speakers, initialClusters.empty() ? 1.0 / speakers : 0.0);
    for (std::size_t t = 0; t < std::min(frames, initialClusters.size()); ++t)
        initialGamma(t, std::clamp(initialClusters[t], 0, speakers - 1)) = 1;

    Refinement refined = runVBx(rhoFeatures, std::move(phi), std::move(initialGamma), maxIterations_,
                                convergenceTolerance_, Fa_, Fb_);
    const auto [minimum, maximum] = std::minmax_element(refined.pi.begin(), refined.pi.end());
    logger().debug(
        fmt::format("VBx mixture weights – min: {}, max: {}, count: {}", *minimum, *maximum, speakers));

    VBxOutput output;
    for (std::size_t t = 0; t < frames; ++t)
        output.hardClusters.push_back(firstMaximum(refined.gamma.row(t)));
    output.gamma = std::move(refined.gamma);
    output.pi = std::move(refined.pi);
    output.elbos = std::move(refined.elbos);
    output.numClusters = speakers;
    return output;
}

VBxOutput VBxClustering::applyConstraints(VBxOutput output, const Matrix<double>& trainingEmbeddings,
                                          const std::optional<SpeakerCountConstraints>& constraints) {
    if (!constraints) return output;
    const int minimum = constraints->minSpeakers, maximum = constraints->maxSpeakers;
    const int assigned = output.assignedClusterCount();
    const int observed = assigned > maximum || assigned < minimum ? assigned : output.activeClusterCount();
    const int target = std::clamp(observed, minimum, maximum);
    if (target == observed) return output;

    logger().info(fmt::format("Speaker count {} outside bounds [{}, {}]; re-clustering to {}", observed,
                              minimum, maximum, target));
    // The best of 10 runs with up to 100 iterations each.
    auto forced = KMeansClustering::clusterWithCentroidsNInit(trainingEmbeddings, target, 100, 10, 0);
    output.hardClusters = std::move(forced.clusters);
    output.centroids = std::move(forced.centroids);
    output.numClusters = target;
    output.wasAdjusted = true;
    output.originalClusterCount = observed;
    return output;
}

} // namespace vantor
