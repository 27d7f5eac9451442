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
    processChunk(chunk, next);
    if (rescuesMissedWords()) {
        const std::int64_t startFrame = speechTracker_.nextFrame;
        speechTracker_.nextFrame += std::ssize(chunk) / ASRConstants::samplesPerEncoderFrame;
        updateRescueSpans(chunk, startFrame);
        publishPartialTranscript(TextPart::settled); // missed words may still be inserted into the rest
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

    NetworkState& state = *stream_.networkState;
    if (!state.encodedChunk) {
        auto encoding = encode(chunk, state.encoderCaches, When::now);
        if (!encoding) throw ASRError::processingFailed("Encoder failed to produce output");
        state.encoderCaches = std::move(encoding->caches);
        state.encodedChunk = std::move(encoding->output);
    }
    const EncoderOutput output = *std::exchange(state.encodedChunk, std::nullopt);

    // The next chunk is encoded while this one is decoded.
    std::optional<Encoding> nextEncoding;
    platform::TaskGroup<> encodingAhead;
    if (mayEncodeAhead(next))
        encodingAhead.add(
            [&, caches = state.encoderCaches] { nextEncoding = encode(next, caches, When::ahead); });

    const Stopwatch decodingTime;
    const std::size_t tokensBefore = accumulatedTokenIds_.size();
    decode(output, state.decoderState);
    decodingTime.addTo(decNanos_);
    // If missed words are looked for afterwards, the text is published only then.
    if (accumulatedTokenIds_.size() > tokensBefore && !rescuesMissedWords())
        publishPartialTranscript(TextPart::all);

    encodingAhead.results(); // waits, and throws if encoding failed
    if (nextEncoding) {
        state.encoderCaches = std::move(nextEncoding->caches);
        state.encodedChunk = std::move(nextEncoding->output);
    }
    stream_.frameBase += output.encoded.shape()[2];
    ++stream_.processedChunks;
}

bool Manager::mayEncodeAhead(std::span<const float> next) const {
    // "Triple stage" means that features, encoder and decoder work at the same time.
    const bool isDisabled = platform::environment::get("VANTORAUDIO_DISABLE_TRIPLE_STAGE").has_value();
    const bool mayBeSkipped = tuning_.vadRmsThreshold > 0 && isQuiet(next);
    // An encoder that keeps its caches itself never works ahead.
    const bool hasOwnCaches = stream_.networkState->encoderState.has_value();
    return !isDisabled && !next.empty() && !mayBeSkipped && !hasOwnCaches;
}

/// Encodes a chunk. Changes only the extractor's scratch memory, the counters and a stateful encoder's state.
/// Returns nothing if the encoder returns no frames.
std::optional<Manager::Encoding> Manager::encode(std::span<const float> chunk, const EncoderCaches& caches,
                                                 When when) {
    const Stopwatch preparationTime;
    const Array mel = (when == When::ahead ? prefetchMelExtractor_ : melExtractor_)->melSpectrogram(chunk);
    if (when == When::now) preparationTime.addTo(prepNanos_); // work done ahead delays nothing

    const Stopwatch encodingTime;
    Features input{{"mel", NemotronMelCache::prepend(caches.mel, mel, config_)},
                   {"mel_length", Array::ofInts({1}, {std::int32_t(config_.totalMelFrames)})},
                   {"cache_len", caches.length},
                   {"prompt_id", Array::ofInts({1}, {currentPromptId_})}};
    const auto& encoderState = stream_.networkState->encoderState;
    if (!encoderState) {
        input.emplace("cache_channel", caches.channel);
        input.emplace("cache_time", caches.time);
    }
    const platform::MLDictionaryFeatureProvider provider(std::move(input));
    const platform::MLModel& network = networks_.at(encoder);
    platform::MLModel::Features output;
    if (encoderState) // such an encoder never works ahead
        output = network.prediction(provider, *encoderState, predictionOptions_[encoder]);
    else if (when == When::now)
        output = network.prediction(provider, predictionOptions_[encoder]);
    else // ahead, into new arrays, because the current chunk's frames are still being read
        output = network.prediction(provider);
    const auto encoded = output->multiArray("encoded");
    if (!encoded || encoded->shape().size() != 3) return std::nullopt;
    auto projection = output->multiArray("encoder_proj");
    if (projection && (projection->shape().size() != 3 || projection->shape()[1] < encoded->shape()[2]))
        throw ASRError::processingFailed("The encoder produced `encoder_proj` in the wrong shape");
    Encoding result{.output = {*encoded, std::move(projection)},
                    .caches = {.channel = output->multiArray("cache_channel_out").value_or(caches.channel),
                               .time = output->multiArray("cache_time_out").value_or(caches.time),
                               .length = output->multiArray("cache_len_out").value_or(caches.length),
                               .mel = NemotronMelCache::extract(mel, config_)}};
    if (when == When::now) encodingTime.addTo(encNanos_); // work done ahead delays nothing
    return result;
}

platform::MLModel::Features Manager::predict(NemotronNetwork network, Features input, bool allocatesOutputs) {
    const platform::MLDictionaryFeatureProvider provider(std::move(input));
    const platform::MLModel& model = networks_.at(network);
    return allocatesOutputs ? model.prediction(provider)
                            : model.prediction(provider, predictionOptions_[network]);
}

} // namespace vantor
