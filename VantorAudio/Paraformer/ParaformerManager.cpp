#include "VantorAudio/Paraformer/ParaformerManager.h"

#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/Paraformer/ParaformerCif.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/LogitsArgmax.h"
#include "VantorAudio/Recognition/SpeechFrames.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

using namespace ParaformerConfig;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("ParaformerManager");
    return instance;
}

} // namespace

ParaformerCif::Output ParaformerCif::integrateAndFireWithFireFrames(std::span<const float> encRows,
                                                                    std::span<const float> alphas) {
    const std::size_t width = alphas.empty() ? 0 : encRows.size() / alphas.size(); // values per frame
    Output fired;
    float integral = 0;
    std::vector<float> embedding(width);
    for (std::size_t frame = 0; frame < alphas.size(); ++frame) {
        const auto row = encRows.subspan(frame * width, width);
        const float alpha = alphas[frame];
        integral += alpha;
        if (integral < cifThreshold) {
            platform::addScaled(embedding, alpha, row);
            continue;
        }
        // This frame completes a token. The rest of its weight belongs to the next one.
        integral -= cifThreshold;
        platform::addScaled(embedding, alpha - integral, row);
        fired.embeds.appendRow(std::span<const float>(embedding));
        fired.fireFrames.push_back(int(frame));
        std::ranges::copy(row, embedding.begin());
        platform::scale(embedding, integral);
    }
    // Despite its name, `cifTailThreshold` is a weight, 0.45. So a last token that has at least 0.55 of its
    // weight is completed, too.
    integral += cifTailThreshold;
    if (integral >= cifThreshold) {
        fired.embeds.appendRow(std::span<const float>(embedding));
        fired.fireFrames.push_back(int(alphas.size()));
    }
    return fired;
}

ParaformerManager::Decoded ParaformerManager::decode(std::span<const float> audio) const {
    if (audio.empty()) return {};
    const MLMultiArray features =
        SpeechFrames::features(models_.preprocessor, audio, featureDim, "Paraformer");
    const std::int64_t allFrames = features.shape()[1];
    const std::int64_t frames = std::min(allFrames, decoderEncFrames); // the decoder takes no more
    if (allFrames > frames)
        logger().warning(fmt::format("audio too long ({} frames); truncating to {}", allFrames, frames));
    if (frames == 0) return {};
    const MLMultiArray length = MLMultiArray::ofInts({1}, {std::int32_t(frames)});
    const MLMultiArray encoded =
        SpeechFrames::predict(models_.encoder,
                              {{"speech", SpeechFrames::padded(features, frames, pickEncoderBucket(frames))},
                               {"speech_lengths", length}},
                              "enc_out", "Paraformer encoder");
    std::vector<float> alphas =
        SpeechFrames::predict(models_.cifAlphas, {{"enc_out", encoded}}, "alphas", "Paraformer CifAlphas")
            .toFloats();
    const MLMultiArray rows = SpeechFrames::padded(encoded, frames, decoderEncFrames);
    if (std::ssize(alphas) < frames || rows.shape()[2] != encoderDim)
        throw ASRError::processingFailed("Paraformer encoder produced frames in the wrong shape");
    alphas.resize(std::size_t(frames));
    NanCounter nanCounter;
    for (std::size_t frame = 0; frame < alphas.size(); ++frame) {
        const bool isValid = nanCounter.check(std::span(alphas).subspan(frame, 1));
        if (isValid) continue;
        // Clear the frame. Otherwise, it would spoil the sum of weights from here on. It would also spoil all
        // tokens, because the decoder uses all frames for each token.
        alphas[frame] = 0;
        std::fill_n(rows.data<float>() + std::int64_t(frame) * encoderDim, encoderDim, 0.0f);
    }
    nanCounter.throwIfAllNaN("Paraformer CifAlphas", "frames", logger(), ASRError::processingFailed);

    const ParaformerCif::Output fired = ParaformerCif::integrateAndFireWithFireFrames(
        {rows.data<float>(), std::size_t(frames * encoderDim)}, alphas);
    const std::int64_t tokens = std::min(std::int64_t(fired.embeds.rows()), decoderMaxTokens);
    if (tokens == 0) return {};
    const MLMultiArray embeds({1, decoderMaxTokens, encoderDim}, MLMultiArrayDataType::float32);
    std::ranges::copy(fired.embeds.values().first(std::size_t(tokens * encoderDim)), embeds.data<float>());
    const MLMultiArray logits =
        SpeechFrames::predict(models_.decoder,
                              {{"enc", rows},
                               {"elen", length},
                               {"ac", embeds},
                               {"tn", MLMultiArray::ofInts({1}, {std::int32_t(tokens)})}},
                              "logits", "Paraformer decoder");
    LogitsArgmax::throwIfAllNaN(logits, tokens, "Paraformer decoder");
    Decoded decoded{LogitsArgmax::argmaxPerFrame(SpeechFrames::slice(logits, 0, tokens), tokens),
                    std::move(alphas)};
    std::erase_if(decoded.tokens, [](int id) { return id == blankId || id == sosId || id == eosId; });
    return decoded;
}

std::string ParaformerManager::transcribe(std::span<const float> audio) const {
    return decodeTokens(decode(audio).tokens, models_.vocabulary);
}

std::string ParaformerManager::transcribe(const platform::Path& file) const {
    return transcribe(AudioConverter().resampleAudioFile(file));
}

std::vector<TimestampedSegment>
ParaformerManager::transcribeWithTimestamps(std::span<const float> audio) const {
    const Decoded decoded = decode(audio);
    std::vector<std::string> pieces;
    for (const int id : decoded.tokens)
        if (const auto piece = models_.vocabulary.find(id);
            piece != models_.vocabulary.end() && !piece->second.empty())
            pieces.push_back(piece->second);
    return ParaformerTimestamps::decodeWithTimestamps(pieces, decoded.alphas, audio);
}

std::vector<TimestampedSegment>
ParaformerManager::transcribeWithTimestamps(const platform::Path& file) const {
    return transcribeWithTimestamps(AudioConverter().resampleAudioFile(file));
}

} // namespace vantor
