#pragma once

#include "VantorAudio/Diarization/SpeakerMemory.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// What the diarizer knows of a stream from one chunk to the next.
struct SortformerStreamingState : SpeakerMemory {
    explicit SortformerStreamingState(const SortformerConfig& config)
        : meanSilenceEmbedding(std::size_t(config.preEncoderDims)) {}

    std::vector<float> meanSilenceEmbedding; ///< of all frames without speech that have left the queue
    std::int64_t silenceFrameCount = 0;
};

/// Who speaks in a chunk, one probability a speaker, frame after frame.
struct StreamingUpdateResult {
    std::vector<float> confirmed; ///< the chunk's core
    std::vector<float> tentative; ///< its right context: the next chunk tells better
    std::int64_t numSpeakers = 4;

    std::int64_t confirmedFrameCount() const { return std::ssize(confirmed) / numSpeakers; }
    std::int64_t tentativeFrameCount() const { return std::ssize(tentative) / numSpeakers; }
};

/// Takes what the network says about a chunk into the memory of the stream.
class SortformerStateUpdater {
public:
    explicit SortformerStateUpdater(const SortformerConfig& config)
        : settings_(SpeakerMemorySettings::of(config)), silenceThreshold_(config.silenceThreshold) {}

    /// `chunk` holds the embeddings of all its frames, `preds` the probabilities for cache, queue and chunk.
    /// Throws SortformerError when there are too few of them, and changes nothing then.
    StreamingUpdateResult streamingUpdate(SortformerStreamingState& state, std::span<const float> chunk,
                                          std::span<const float> preds, std::int64_t leftContext,
                                          std::int64_t rightContext) const;

    /// The probabilities for which a network gives logits.
    static std::vector<float> applySigmoid(std::vector<float> logits);

private:
    void updateSilenceProfile(SortformerStreamingState& state, const SpeakerFrames& frames) const;

    SpeakerMemorySettings settings_;
    float silenceThreshold_;
};

} // namespace vantor
