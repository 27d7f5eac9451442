#pragma once

#include "Platform/Compute/Matrix.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"
#include "VantorAudio/Diarization/Offline/SpeakerCountConstraints.h"

#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// What the refinement found out about T embeddings and S speakers.
struct VBxOutput {
    static constexpr double activeClusterEpsilon = 1e-7;

    platform::Matrix<double> gamma;     ///< T x S: each speaker's share in each embedding; rows add up to 1
    std::vector<double> pi;             ///< each speaker's share in the whole
    std::vector<int> hardClusters;      ///< one label an embedding
    platform::Matrix<double> centroids; ///< filled only when the speaker count had to be forced
    int numClusters = 0;
    std::vector<double> elbos; ///< the evidence lower bound after each iteration
    bool wasAdjusted = false;  ///< the speaker count was forced; gamma and pi don't match the labels then
    std::optional<int> originalClusterCount;

    /// Speakers with more than a trace of a share.
    int activeClusterCount() const;
    /// Speakers that are some embedding's likeliest.
    int assignedClusterCount() const;
};

/// Refines first clusters by variational Bayes: a mixture of Gaussians over the speaker features, whose
/// variances between speakers are known (psi). Speakers that the evidence doesn't carry fade away.
class VBxClustering {
public:
    VBxClustering(const OfflineDiarizerConfig& config, std::vector<double> psi);

    /// One row of features and one initial label an embedding.
    VBxOutput refine(const platform::Matrix<double>& rhoFeatures, std::span<const int> initialClusters) const;

    /// Clusters the training embeddings anew when the speaker count lies outside its bounds.
    static VBxOutput applyConstraints(VBxOutput output, const platform::Matrix<double>& trainingEmbeddings,
                                      const std::optional<SpeakerCountConstraints>& constraints);

private:
    double Fa_, Fb_;
    int maxIterations_;
    double convergenceTolerance_;
    std::vector<double> psi_;
};

} // namespace vantor
