#include "VantorAudio/Diarization/Nemotron/Nemotron3StateUpdater.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

Nemotron3StateUpdater::Nemotron3StateUpdater(const Nemotron3Config& config,
                                             std::vector<float> silenceEmbedding)
    : settings_(SpeakerMemorySettings::of(config)),
      upsampleFactor_(config.upsampleFactor),
      silenceEmbedding_(std::move(silenceEmbedding)) {
    settings_.newFrameBoost = std::max(settings_.newFrameBoost, 0.0f);
    settings_.emptiesFifoWithoutNewFrames = true;
}

Nemotron3ChunkResult Nemotron3StateUpdater::update(SpeakerMemory& state,
                                                   const Nemotron3Models::Output& output,
                                                   std::int64_t leftContext,
                                                   std::int64_t rightContext) const {
    // The predictions cover the cache, the queue and the chunk. `first` and `end` are the limits of the
    // chunk's core, the frames between its contexts.
    const std::int64_t speakers = settings_.numSpeakers,
                       core = std::max<std::int64_t>(output.chunkLength - leftContext - rightContext, 0),
                       first = state.spkcacheLength + state.fifoLength + leftContext, end = first + core;
    const bool isTooShort =
        std::ssize(output.predictions) < end * speakers ||
        std::ssize(output.highResPredictions) < end * speakers * upsampleFactor_ ||
        std::ssize(output.chunkEmbeddings) < (leftContext + core) * settings_.preEncoderDims;
    if (isTooShort)
        throw Nemotron3Error(Nemotron3Error::Case::invalidState,
                             fmt::format("only {} predictions, {} of 10 ms and {} embeddings for {} frames",
                                         output.predictions.size(), output.highResPredictions.size(),
                                         output.chunkEmbeddings.size(), end));

    const auto start = output.highResPredictions.begin() + first * speakers * upsampleFactor_;
    Nemotron3ChunkResult result{
        {start, start + core * speakers * upsampleFactor_}, core * upsampleFactor_, speakers};
    const SpeakerFrames dequeued =
        state.advanceQueue(settings_, {output.chunkEmbeddings, output.predictions, leftContext, core});
    state.addToCache(settings_, dequeued, output.predictions, silenceEmbedding_);
    return result;
}

} // namespace vantor
