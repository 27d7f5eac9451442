#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/System/Environment.h"
#include "Platform/Tasks/Task.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/NemotronMelCache.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

namespace vantor {

using Manager = StreamingNemotronMultilingualAsrManager;
using enum NemotronNetwork;

namespace {

/// Measures the time since it was created, in nanoseconds.
class Stopwatch {
public:
    void addTo(std::atomic<std::uint64_t>& sum) const {
        sum += std::uint64_t(
            std::chrono::duration_cast<std::chrono::nanoseconds>(Clock::now() - start_).count());
    }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point start_ = Clock::now();
};

} // namespace

void Manager::processChunkTracked(std::span<const float> chunk, std::span<const float> next) {
    saveCheckpoint();
    if (!rescueActive()) {
        processChunk(chunk, next);
    } else {
        const std::int64_t startFrame = rescue_.frameCursor;
        processChunk(chunk, next);
        rescue_.frameCursor += std::ssize(chunk) / ASRConstants::samplesPerEncoderFrame;
        updateRescueSpans(chunk, startFrame);
        publishPartialTranscript(false);
    }
    checkpoint_.reset();
}

bool Manager::isQuiet(std::span<const float> chunk) const {
    return chunk.empty() ||
           std::sqrt(platform::dotProduct(chunk, chunk) / float(chunk.size())) < tuning_.vadRmsThreshold;
}

void Manager::processChunk(std::span<const float> chunk, std::span<const float> next) {
    requireReady();
    ++chunkCount_;
    if (tuning_.vadRmsThreshold > 0) {
        stream_.quietChunks = isQuiet(chunk) ? stream_.quietChunks + 1 : 0;
        if (stream_.quietChunks >= std::max<std::int64_t>(tuning_.vadHangoverChunks, 1)) {
            ++vadSkipCount_;
            stream_.frameBase += std::ssize(chunk) / ASRConstants::samplesPerEncoderFrame;
            return;
        }
    }

    NetworkState& state = *stream_.networks;
    if (!state.prefetched) {
        auto encoding = encode(chunk, *melExtractor_, state.encoder, false);
        if (!encoding) throw ASRError::processingFailed("Encoder failed to produce output");
        state.encoder = std::move(encoding->memory);
        state.prefetched = std::move(encoding->output);
    }
    const EncoderOutput output = *std::exchange(state.prefetched, std::nullopt);

    // The next chunk is encoded while this one is decoded.
    platform::TaskGroup<std::optional<Encoding>> lookAhead;
    if (mayLookAhead(next))
        lookAhead.add([this, next, memory = state.encoder] {
            return encode(next, *prefetchMelExtractor_, memory, true);
        });

    const Stopwatch decoding;
    const std::size_t tokensBefore = accumulatedTokenIds_.size();
    Decoder decoder = state.decoder;
    decode(output, decoder);
    decoding.addTo(decNanos_);
    state.decoder = std::move(decoder);
    // If the rescue is on, the text is published later, once it is clear that nothing was missed.
    if (accumulatedTokenIds_.size() > tokensBefore && !rescueActive()) publishPartialTranscript(false);

    for (std::optional<Encoding>& ahead : lookAhead.results()) {
        if (!ahead) continue;
        state.encoder = std::move(ahead->memory);
        state.prefetched = std::move(ahead->output);
    }
    stream_.frameBase += output.encoded.shape()[2];
    ++stream_.processedChunks;
}

bool Manager::mayLookAhead(std::span<const float> next) const {
    return !next.empty() && !stream_.networks->encoderState &&
           !(tuning_.vadRmsThreshold > 0 && isQuiet(next)) &&
           !platform::environment::get("VANTORAUDIO_DISABLE_TRIPLE_STAGE");
}

/// Encodes a chunk. Changes only the extractor's scratch memory, the counters and a stateful encoder's state.
/// Returns nothing if the encoder returns no frames.
std::optional<Manager::Encoding> Manager::encode(std::span<const float> chunk,
                                                 NemotronMelExtractor& extractor, const EncoderMemory& memory,
                                                 bool isLookAhead) {
    const Stopwatch preparing;
    const Array mel = extractor.melSpectrogram(chunk);
    if (!isLookAhead) preparing.addTo(prepNanos_);

    const Stopwatch encoding;
    Features input{{"mel", NemotronMelCache::prepend(memory.mel, mel, config_)},
                   {"mel_length", Array::ofInts({1}, {std::int32_t(config_.totalMelFrames)})},
                   {"cache_len", memory.length},
                   {"prompt_id", Array::ofInts({1}, {currentPromptId_})}};
    const auto& encoderState = stream_.networks->encoderState;
    platform::MLModel::Features output;
    if (encoderState) {
        const auto options = predictionOptions_.find(encoder);
        output = networks_.at(encoder).prediction(
            platform::MLDictionaryFeatureProvider(std::move(input)), *encoderState,
            options == predictionOptions_.end() ? platform::MLPredictionOptions() : options->second);
    } else {
        input.emplace("cache_channel", memory.channel);
        input.emplace("cache_time", memory.time);
        // When encoding ahead, the current chunk's frames are still being read and mustn't be overwritten.
        output = predict(encoder, std::move(input), isLookAhead);
    }
    const auto encoded = output->multiArray("encoded");
    if (!encoded || encoded->shape().size() != 3) return std::nullopt;
    auto projection = output->multiArray("encoder_proj");
    if (projection && (projection->shape().size() != 3 || projection->shape()[1] < encoded->shape()[2]))
        throw ASRError::processingFailed("The encoder's projection doesn't fit its frames");
    Encoding result{.output = {*encoded, std::move(projection)},
                    .memory = {.channel = output->multiArray("cache_channel_out").value_or(memory.channel),
                               .time = output->multiArray("cache_time_out").value_or(memory.time),
                               .length = output->multiArray("cache_len_out").value_or(memory.length),
                               .mel = NemotronMelCache::extract(mel, config_)}};
    if (!isLookAhead) encoding.addTo(encNanos_);
    return result;
}

platform::MLModel::Features Manager::predict(NemotronNetwork network, Features input, bool freshOutputs) {
    const platform::MLDictionaryFeatureProvider provider(std::move(input));
    const auto options = predictionOptions_.find(network);
    if (freshOutputs || options == predictionOptions_.end())
        return networks_.at(network).prediction(provider);
    return networks_.at(network).prediction(provider, options->second);
}

} // namespace vantor
