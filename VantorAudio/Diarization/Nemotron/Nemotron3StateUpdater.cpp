#include "VantorAudio/Diarization/Nemotron/Nemotron3StateUpdater.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

Nemotron3StateUpdater::Nemotron3StateUpdater(const Nemotron3Config& config,
                                             std::vector<float> silenceEmbedding)
    : settings_(SpeakerMemorySettings::of(config)),
      upsampleFactor_(config.upsampleFactor),
      silenceEmbedding_(std::move(silenceEmbedding)) {
    settings_.scoresBoostLatest = std::max(settings_.scoresBoostLatest, 0.0f);
    settings_.silentChunkEmptiesFifo = true;
}

Nemotron3ChunkResult Nemotron3StateUpdater::update(SpeakerMemory& state,
                                                   const Nemotron3Models::Output& output, std::int64_t lc,
                                                   std::int64_t rc) const {
    // The predictions cover the cache, the queue and the chunk. `first` and `end` are the limits of the
    // chunk's core.
    const std::int64_t speakers = settings_.numSpeakers,
                       core = std::max<std::int64_t>(output.chunkLength - lc - rc, 0),
                       first = state.spkcacheLength + state.fifoLength + lc, end = first + core;
    if (std::ssize(output.predictions) < end * speakers ||
        std::ssize(output.highResPredictions) < end * speakers * upsampleFactor_ ||
        std::ssize(output.chunkEmbeddings) < (lc + core) * settings_.preEncoderDims)
        throw Nemotron3Error(Nemotron3Error::Case::invalidState,
                             fmt::format("{} predictions, {} of 10 ms and {} embeddings for {} frames",
                                         output.predictions.size(), output.highResPredictions.size(),
                                         output.chunkEmbeddings.size(), end));

    const auto start = output.highResPredictions.begin() + first * speakers * upsampleFactor_;
    Nemotron3ChunkResult result{
        {start, start + core * speakers * upsampleFactor_}, core * upsampleFactor_, speakers};
    const SpeakerFrames spilled =
        state.enqueue(settings_, {output.chunkEmbeddings, output.predictions, lc, core});
    state.store(settings_, spilled, output.predictions, silenceEmbedding_);
    return result;
}

} // namespace vantor
