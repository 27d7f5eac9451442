#pragma once

#include "Platform/Compute/Matrix.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"
#include "VantorAudio/Diarization/Offline/SpeakerCountConstraints.h"

#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The result of VBxClustering for T embeddings and S speakers. Each speaker has a share in each embedding:
/// the probability that the embedding is theirs. Greek letters are those usual for this method.
struct VBxOutput {
    static constexpr double activeClusterEpsilon = 1e-7; ///< speakers need a higher `pi` to count

    platform::Matrix<double> gamma;     ///< T x S: each speaker's share in each embedding; rows add up to 1
    std::vector<double> pi;             ///< each speaker's share in all embeddings together
    std::vector<int> hardClusters;      ///< one label per embedding
    platform::Matrix<double> centroids; ///< filled only if the speaker count had to be forced
    int numClusters = 0;                ///< S or, if the speaker count was forced, the new count
    std::vector<double> elbos; ///< after each iteration, how well the result fits (the evidence lower bound)
    bool wasAdjusted = false;  ///< the speaker count was forced; `gamma` and `pi` are still the old ones
    std::optional<int> originalClusterCount; ///< the speaker count before it was forced

    /// Returns the number of speakers whose `pi` exceeds `activeClusterEpsilon`.
    int activeClusterCount() const;
    /// Returns the number of speakers that are the most likely one for at least one embedding.
    int assignedClusterCount() const;
};

/// Refines initial speaker clusters by variational Bayes. This method alternately estimates each speaker's
/// features and the probability that an embedding belongs to them. Speakers without enough evidence gradually
/// lose their embeddings to others. `psi` holds how much speakers differ in each feature.
class VBxClustering {
public:
    VBxClustering(const OfflineDiarizerConfig& config, std::vector<double> psi);

    /// Takes PLDATransform's features ("rho") and an initial label for each embedding.
    VBxOutput refine(const platform::Matrix<double>& rhoFeatures, std::span<const int> initialClusters) const;

    /// If the speaker count is out of bounds, clusters the embeddings again, with the nearest allowed count.
    /// `trainingEmbeddings` are the embeddings whose features `refine` got.
    static VBxOutput applyConstraints(VBxOutput output, const platform::Matrix<double>& trainingEmbeddings,
                                      const std::optional<SpeakerCountConstraints>& constraints);

private:
    double Fa_, Fb_; ///< weight of the embeddings' evidence, and strength of the regularisation
    int maxIterations_;
    double convergenceTolerance_;
    std::vector<double> psi_;
};

} // namespace vantor
