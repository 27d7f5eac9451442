#include "VantorAudio/Speakers/CampPlusEmbedder.h"

#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/ModelFamily.h"
#include "VantorAudio/Recognition/SpeechFrames.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

const ModelFamily family{"CAM++", "CampPlusModels", Repo::campPlus, ModelNames::CampPlus::requiredModels()};

/// Subtracts from each feature its mean over the utterance. Changes the array itself, which copies share.
void removeMeanInPlace(const MLMultiArray& features) {
    const auto& shape = features.shape();
    if (features.dataType() != MLMultiArrayDataType::float32 || shape.size() != 3)
        throw ASRError::processingFailed(
            fmt::format("CAM++ preprocessor features: expected float32 [1, T, 80], got {} {}",
                        int(features.dataType()), shape));
    const std::int64_t frames = shape[1], frameStep = features.strides()[1], binStep = features.strides()[2];
    float* const values = features.data<float>();
    for (std::int64_t bin = 0; bin < shape[2]; ++bin) {
        double sum = 0;
        for (std::int64_t t = 0; t < frames; ++t) sum += double(values[t * frameStep + bin * binStep]);
        const auto mean = float(sum / double(frames));
        for (std::int64_t t = 0; t < frames; ++t) values[t * frameStep + bin * binStep] -= mean;
    }
}

} // namespace

platform::Path CampPlusModels::download(bool force, const ProgressHandler& progressHandler) {
    return family.download(force, progressHandler);
}

bool CampPlusModels::modelsExist(const platform::Path& folder) { return family.modelsExist(folder); }

CampPlusModels CampPlusModels::load(const platform::Path& folder) {
    CampPlusModels models{
        family.loadModel(folder, "CamPlusPreprocessor_v2", platform::MLComputeUnits::cpuOnly),
        family.loadModel(folder, "CamPlusPlus_v2", platform::MLComputeUnits::cpuAndGPU)};
    AppLogger(family.loggerCategory).info("Loaded CAM++ speaker-embedding models");
    return models;
}

CampPlusModels CampPlusModels::downloadAndLoad(const ProgressHandler& progressHandler) {
    return family.downloadAndLoad(progressHandler, load);
}

std::vector<float> CampPlusEmbedder::embed(std::span<const float> audio) const {
    const MLMultiArray features =
        SpeechFrames::predict(models_.preprocessor, {{"waveform", SpeechFrames::waveform(audio)}}, "features",
                              "CAM++ preprocessor");
    removeMeanInPlace(features);
    std::vector<float> embedding =
        SpeechFrames::predict(models_.model, {{"feats", features}}, "embedding", "CAM++").toFloats();
    NanCounter nanCounter;
    nanCounter.check(embedding);
    nanCounter.throwIfAllNaN("CAM++", "embeddings", AppLogger(family.loggerCategory),
                             ASRError::processingFailed);
    platform::scale(embedding, 1 / std::max(std::sqrt(platform::dotProduct(embedding, embedding)), 1e-9f));
    return embedding;
}

std::vector<float> CampPlusEmbedder::embed(const platform::Path& file) const {
    return embed(AudioConverter().resampleAudioFile(file));
}

float CampPlusEmbedder::cosine(std::span<const float> a, std::span<const float> b) {
    const std::size_t size = std::min(a.size(), b.size());
    return platform::dotProduct(a.first(size), b.first(size)); // the cosine of unit vectors
}

} // namespace vantor
