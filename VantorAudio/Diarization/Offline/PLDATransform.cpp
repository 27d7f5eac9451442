#include "VantorAudio/Diarization/Offline/PLDATransform.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace vantor {
namespace {

using Case = OfflineDiarizationError::Case;
using platform::MLMultiArray;

platform::MLModel::Features predict(const platform::MLModel& model, const MLMultiArray& embeddings) {
    return model.prediction(platform::MLDictionaryFeatureProvider({{"embeddings", embeddings}}));
}

MLMultiArray emptyInput(std::size_t count) {
    return {{std::int64_t(count), std::int64_t(PLDATransform::embeddingDimension)},
            platform::MLMultiArrayDataType::float32};
}

/// Runs the model once on zeros, because its first prediction is its slowest.
void warmUp(const platform::MLModel& model) {
    try {
        predict(model, emptyInput(1));
    } catch (const std::exception& error) {
        AppLogger("OfflinePLDA").debug(fmt::format("PLDA warmup skipped due to error: {}", error.what()));
    }
}

} // namespace

PLDATransform::PLDATransform(platform::MLModel pldaRhoModel, std::vector<double> psi)
    : pldaRhoModel_(std::move(pldaRhoModel)), psi_(std::move(psi)) {}

std::vector<std::vector<double>>
PLDATransform::transform(std::span<const std::vector<float>> embeddings) const {
    for (const auto& embedding : embeddings)
        if (embedding.size() != embeddingDimension)
            throw OfflineDiarizationError(
                Case::invalidConfiguration,
                fmt::format("Expected {}-dim embeddings, got {}", embeddingDimension, embedding.size()));

    std::vector<std::vector<double>> rows;
    if (embeddings.empty()) return rows;
    warmUp(pldaRhoModel_); // only the first call needs this, but it costs little
    for (std::size_t start = 0; start < embeddings.size(); start += maxBatchSize) {
        platform::checkCancellation();
        appendBatch(embeddings.subspan(start, std::min(maxBatchSize, embeddings.size() - start)), rows);
    }
    return rows;
}

std::vector<double> PLDATransform::transform(const std::vector<float>& embedding) const {
    return transform(std::span(&embedding, 1)).front();
}

void PLDATransform::appendBatch(std::span<const std::vector<float>> embeddings,
                                std::vector<std::vector<double>>& rows) const {
    const MLMultiArray input = emptyInput(embeddings.size());
    for (std::size_t i = 0; i < embeddings.size(); ++i)
        std::copy(embeddings[i].begin(), embeddings[i].end(), input.data<float>() + i * embeddingDimension);

    const auto rho = predict(pldaRhoModel_, input)->multiArray("rho"); // the projected features
    if (!rho)
        throw OfflineDiarizationError(Case::processingFailed, "PldaRho model did not produce rho output");
    const std::vector<float> values = rho->toFloats();
    if (values.size() < embeddings.size() * rhoDimension)
        throw OfflineDiarizationError(Case::processingFailed,
                                      fmt::format("PldaRho batch size mismatch (expected {}, got {})",
                                                  embeddings.size(), values.size() / rhoDimension));
    for (std::size_t i = 0; i < embeddings.size(); ++i) {
        const auto row = values.begin() + std::ptrdiff_t(i * rhoDimension);
        rows.emplace_back(row, row + rhoDimension);
    }
}

double PLDATransform::score(std::span<const double> a, std::span<const double> b) {
    if (a.size() != rhoDimension || b.size() != rhoDimension) return 0;
    const double norms = std::sqrt(platform::dotProduct(a, a)) * std::sqrt(platform::dotProduct(b, b));
    return norms > 0 ? platform::dotProduct(a, b) / norms : 0;
}

} // namespace vantor
