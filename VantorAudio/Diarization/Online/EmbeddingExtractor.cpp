#include "VantorAudio/Diarization/Online/EmbeddingExtractor.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Diarization/Online/DiarizerConfig.h"
#include "VantorAudio/Foundation/ANEMemory.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <algorithm>

namespace vantor {

using platform::MLMultiArray;

namespace {

/// Returns an input for the model. The model takes three rows, but only the first one is used.
MLMultiArray modelInput(std::span<const float> values, std::int64_t length) {
    const MLMultiArray array =
        ANEMemoryUtils::createAlignedArray({3, length}, platform::MLMultiArrayDataType::float32);
    ANEMemoryUtils::optimizedCopy(values, array);
    return array;
}

/// Repeats the first `count` values up to `length`.
std::vector<float> repeated(std::span<const float> values, std::size_t count, std::size_t length) {
    std::vector<float> result(values.begin(), values.begin() + std::ptrdiff_t(std::min(count, length)));
    if (result.empty()) return result;
    result.reserve(length);
    for (std::size_t i = 0; result.size() < length; ++i) result.push_back(result[i]);
    return result;
}

} // namespace

EmbeddingExtractor::EmbeddingExtractor(platform::MLModel embeddingModel) : model_(std::move(embeddingModel)) {
    AppLogger("EmbeddingExtractor").info("EmbeddingExtractor ready with ANE memory optimizer");
}

std::vector<std::vector<float>> EmbeddingExtractor::getEmbeddings(std::span<const float> audio,
                                                                  const platform::Matrix<float>& masks,
                                                                  float minActivityThreshold) const {
    std::vector<std::vector<float>> embeddings(masks.rows(), std::vector<float>(embeddingSize));
    const std::size_t frames = masks.columns();
    std::vector<float> sound = repeated(audio, audio.size(), std::size_t(windowLength));
    platform::replaceInvalidSamples(sound);
    const MLMultiArray waveform = modelInput(sound, windowLength);
    // Short audio was repeated to fill the window, so its part of the mask has to be repeated, too. This is
    // the length of that part in frames, rounded to the nearest.
    const std::size_t coveredSamples = std::min(audio.size(), std::size_t(windowLength));
    const std::size_t coveredFrames =
        (frames * coveredSamples + windowLength / 2) / std::size_t(windowLength);

    std::vector<std::size_t> speakers;
    std::vector<MLMultiArray> speakerMasks;
    for (std::size_t i = 0; i < masks.rows(); ++i) {
        if (frames == 0 || platform::sum(masks.row(i)) < minActivityThreshold) continue;
        speakers.push_back(i);
        const std::vector<float> mask = repeated(masks.row(i), coveredFrames, frames);
        speakerMasks.push_back(modelInput(mask, std::int64_t(frames)));
    }
    const std::vector<MLMultiArray> waveforms(speakers.size(), waveform);
    const auto outputs = model_.predictions(ZeroCopyFeatureProvider::batchProvider(waveforms, speakerMasks));
    for (std::size_t i = 0; i < speakers.size(); ++i) {
        const auto output = outputs[i]->multiArray("embedding");
        if (!output || output->count() < std::int64_t(embeddingSize))
            throw DiarizerError(DiarizerError::Case::embeddingExtractionFailed);
        std::vector<float>& embedding = embeddings[speakers[i]];
        embedding = output->toFloats();
        embedding.resize(embeddingSize);
    }
    return embeddings;
}

} // namespace vantor
