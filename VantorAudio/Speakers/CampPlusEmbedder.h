#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <span>
#include <utility>
#include <vector>

namespace vantor {

/// The two networks of CampPlusEmbedder.
struct CampPlusModels {
    platform::MLModel preprocessor, model;

    /// Downloads what is missing, or everything with `force`, and returns the folder. Throws like ModelHub.
    static platform::Path download(bool force = false, const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder);
    /// Throws ASRError `processingFailed` if a model is missing, and MLModelError.
    static CampPlusModels load(const platform::Path& folder);
    static CampPlusModels downloadAndLoad(const ProgressHandler& progressHandler = {});
};

/// Computes embeddings of voices. An embedding is a list of numbers that describes a voice, so that its
/// speaker can be recognised:
///
///     const auto embedder = CampPlusEmbedder::load();
///     if (CampPlusEmbedder::cosine(embedder.embed(a), embedder.embed(b)) > 0.5f) … // the same speaker
///
/// Thread-safe. Throws ASRError `processingFailed` and MLModelError; `load` also throws like ModelHub.
class CampPlusEmbedder {
public:
    static constexpr int embeddingDim = 192;

    explicit CampPlusEmbedder(CampPlusModels models) : models_(std::move(models)) {}
    static CampPlusEmbedder load(const ProgressHandler& progressHandler = {}) {
        return CampPlusEmbedder(CampPlusModels::downloadAndLoad(progressHandler));
    }

    /// Returns the embedding of an utterance, which must be 16 kHz mono. The embedding is a unit vector.
    std::vector<float> embed(std::span<const float> audio) const;
    /// Accepts an audio file of any format. Also throws what AudioConverter throws.
    std::vector<float> embed(const platform::Path& file) const;

    /// Returns the similarity of two unit vectors: 1 for the same direction, -1 for opposite ones.
    static float cosine(std::span<const float> a, std::span<const float> b);

private:
    const CampPlusModels models_;
};

} // namespace vantor
