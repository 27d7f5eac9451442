#pragma once

#include "Platform/Models/MLModel.h"

#include <span>
#include <vector>

namespace vantor {

/// Projects speaker embeddings onto the features in which speakers differ most. This method is called PLDA,
/// probabilistic linear discriminant analysis, and its features "rho". Thread-safe.
class PLDATransform {
public:
    static constexpr std::size_t embeddingDimension = 256;
    static constexpr std::size_t rhoDimension = 128; ///< number of features
    static constexpr std::size_t maxBatchSize = 32;

    /// `psi` holds how much speakers differ in each of the features.
    PLDATransform(platform::MLModel pldaRhoModel, std::vector<double> psi);

    /// Returns `psi`, which VBxClustering calls phi.
    const std::vector<double>& phiParameters() const { return psi_; }

    /// Returns one row of features per embedding, in order. Throws platform::MLModelError,
    /// platform::CancellationError, and OfflineDiarizationError if an embedding has the wrong length or the
    /// model returns too little.
    std::vector<std::vector<double>> transform(std::span<const std::vector<float>> embeddings) const;
    std::vector<double> transform(const std::vector<float>& embedding) const;

    /// Returns the cosine similarity of two rows of features; 0 if it is undefined.
    static double score(std::span<const double> a, std::span<const double> b);

private:
    void appendBatch(std::span<const std::vector<float>> embeddings,
                     std::vector<std::vector<double>>& rows) const;

    platform::MLModel pldaRhoModel_; ///< computes the features ("rho")
    std::vector<double> psi_;        ///< how much speakers differ in each of the features
};

} // namespace vantor
