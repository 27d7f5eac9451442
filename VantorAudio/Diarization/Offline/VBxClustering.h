#pragma once

#include "Platform/Compute/Matrix.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"
#include "VantorAudio/Diarization/Offline/SpeakerCountConstraints.h"

#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The result of the refinement for T embeddings and S speakers.
struct VBxOutput {
    static constexpr double activeClusterEpsilon = 1e-7;

    platform::Matrix<double> gamma;     ///< T x S: each speaker's share in each embedding; rows add up to 1
    std::vector<double> pi;             ///< each speaker's share overall
    std::vector<int> hardClusters;      ///< one label per embedding
    platform::Matrix<double> centroids; ///< filled only if the speaker count had to be forced
    int numClusters = 0;
    std::vector<double> elbos; ///< the evidence lower bound after each iteration
    bool wasAdjusted = false;  ///< the speaker count was forced; `gamma` and `pi` then don't match the labels
    std::optional<int> originalClusterCount;

    /// Returns the number of speakers whose share exceeds `activeClusterEpsilon`.
    int activeClusterCount() const;
    /// Returns the number of speakers that are the most likely one for at least one embedding.
    int assignedClusterCount() const;
};

/// Refines initial clusters by variational Bayes: fits a Gaussian mixture to the speaker features, whose
/// variances between speakers are known (psi). Speakers without enough evidence gradually lose their shares.
class VBxClustering {
public:
    VBxClustering(const OfflineDiarizerConfig& config, std::vector<double> psi);

    /// Takes one row of features and one initial label per embedding.
    VBxOutput refine(const platform::Matrix<double>& rhoFeatures, std::span<const int> initialClusters) const;

    /// Reclusters the training embeddings if the speaker count is out of bounds.
    static VBxOutput applyConstraints(VBxOutput output, const platform::Matrix<double>& trainingEmbeddings,
                                      const std::optional<SpeakerCountConstraints>& constraints);

private:
    double Fa_, Fb_;
    int maxIterations_;
    double convergenceTolerance_;
    std::vector<double> psi_;
};

} // namespace vantor
