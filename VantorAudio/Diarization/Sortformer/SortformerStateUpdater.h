#pragma once

#include "VantorAudio/Diarization/SpeakerMemory.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// What the diarizer remembers of a stream from one chunk to the next.
struct SortformerStreamingState : SpeakerMemory {
    explicit SortformerStreamingState(const SortformerConfig& config)
        : meanSilenceEmbedding(std::size_t(config.preEncoderDims)) {}

    /// The mean of all frames without speech that have left the memory's queue.
    std::vector<float> meanSilenceEmbedding;
    std::int64_t silenceFrameCount = 0; ///< number of frames in this mean
};

/// Who speaks in a chunk: one probability per speaker, frame by frame.
struct StreamingUpdateResult {
    std::vector<float> confirmed; ///< probabilities for the chunk's core
    std::vector<float> tentative; ///< probabilities for its right context, which the next chunk replaces
    std::int64_t numSpeakers = 4;

    std::int64_t confirmedFrameCount() const { return std::ssize(confirmed) / numSpeakers; }
    std::int64_t tentativeFrameCount() const { return std::ssize(tentative) / numSpeakers; }
};

/// Updates the memory of a stream with the network's output for a chunk.
class SortformerStateUpdater {
public:
    explicit SortformerStateUpdater(const SortformerConfig& config)
        : settings_(SpeakerMemorySettings::of(config)), silenceThreshold_(config.silenceThreshold) {}

    /// Updates the memory and returns the probabilities for the chunk. `chunk` holds the embeddings of all
    /// its frames, which begin and end with `leftContext` and `rightContext` frames of context. `preds` holds
    /// the probabilities for the memory's cache, for its queue, and for the chunk. If there are too few
    /// values, throws SortformerError and changes nothing.
    StreamingUpdateResult streamingUpdate(SortformerStreamingState& state, std::span<const float> chunk,
                                          std::span<const float> preds, std::int64_t leftContext,
                                          std::int64_t rightContext) const;

    /// Converts a network's logits into probabilities.
    static std::vector<float> applySigmoid(std::vector<float> logits);

private:
    void updateSilenceProfile(SortformerStreamingState& state, const SpeakerFrames& frames) const;

    SpeakerMemorySettings settings_;
    float silenceThreshold_;
};

} // namespace vantor
