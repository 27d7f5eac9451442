#include "VantorAudio/Diarization/Sortformer/SortformerStateUpdater.h"

#include "VantorAudio/Diarization/Sortformer/SortformerError.h"

#include <fmt/format.h>

#include <cmath>
#include <numeric>

namespace vantor {

using Case = SortformerError::Case;

StreamingUpdateResult SortformerStateUpdater::streamingUpdate(SortformerStreamingState& state,
                                                              std::span<const float> chunk,
                                                              std::span<const float> preds,
                                                              std::int64_t leftContext,
                                                              std::int64_t rightContext) const {
    // `preds` covers cache, queue and chunk. The chunk consists of left context, core and right context.
    const std::int64_t speakers = settings_.numSpeakers, dims = settings_.preEncoderDims,
                       frames = std::ssize(chunk) / dims, core = frames - leftContext - rightContext,
                       memoryFrames = state.spkcacheLength + state.fifoLength;
    const auto requirePredictions = [&](const char* subject, std::int64_t frameCount) {
        if (const std::int64_t needed = frameCount * speakers; std::ssize(preds) < needed)
            throw SortformerError(Case::insufficientPredsLength,
                                  fmt::format("Not enough predictions for {} in streaming update: {} > {}",
                                              subject, needed, preds.size()));
    };
    // The last check for predictions includes the others, which only give a more exact message.
    if (state.fifoLength > 0) requirePredictions("FIFO", memoryFrames);
    if (core < 0)
        throw SortformerError(Case::insufficientChunkLength,
                              fmt::format("Not enough chunk embeddings for streaming update: {} > {}",
                                          (leftContext + rightContext) * dims, chunk.size()));
    requirePredictions("chunk", memoryFrames + leftContext + core);
    requirePredictions("tentative predictions", memoryFrames + frames);

    const auto newPreds = preds.subspan(std::size_t((memoryFrames + leftContext) * speakers));
    const auto confirmed = newPreds.first(std::size_t(core * speakers)),
               tentative = newPreds.subspan(confirmed.size(), std::size_t(rightContext * speakers));
    const SpeakerFrames dequeued = state.advanceQueue(settings_, {chunk, preds, leftContext, core});
    updateSilenceProfile(state, dequeued);
    state.addToCache(settings_, dequeued, preds, state.meanSilenceEmbedding);
    return {{confirmed.begin(), confirmed.end()}, {tentative.begin(), tentative.end()}, speakers};
}

std::vector<float> SortformerStateUpdater::applySigmoid(std::vector<float> logits) {
    for (float& value : logits) value = 1 / (1 + std::exp(-value));
    return logits;
}

void SortformerStateUpdater::updateSilenceProfile(SortformerStreamingState& state,
                                                  const SpeakerFrames& frames) const {
    const std::int64_t speakers = settings_.numSpeakers;
    auto embedding = frames.embeddings.begin();
    for (auto p = frames.probabilities.begin(); p != frames.probabilities.end(); p += speakers) {
        const bool isSilence = std::accumulate(p, p + speakers, 0.0f) < silenceThreshold_;
        const auto count = float(state.silenceFrameCount);
        if (isSilence) {
            for (std::size_t i = 0; i < state.meanSilenceEmbedding.size(); ++i) {
                float& mean = state.meanSilenceEmbedding[i];
                mean = (mean * count + embedding[std::ptrdiff_t(i)]) / (count + 1);
            }
            ++state.silenceFrameCount;
        }
        embedding += settings_.preEncoderDims;
    }
}

} // namespace vantor
