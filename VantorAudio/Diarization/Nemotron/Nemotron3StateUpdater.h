#pragma once

#include "VantorAudio/Diarization/Nemotron/Nemotron3Models.h"
#include "VantorAudio/Diarization/SpeakerMemory.h"

#include <cstdint>
#include <vector>

namespace vantor {

/// Who speaks in a chunk: for each frame of 10 ms, one probability per speaker.
struct Nemotron3ChunkResult {
    std::vector<float> probabilities;
    std::int64_t frameCount = 0;
    std::int64_t numSpeakers = 8;
};

/// Updates the memory of a stream with the network's output for a chunk.
class Nemotron3StateUpdater {
public:
    Nemotron3StateUpdater(const Nemotron3Config& config, std::vector<float> silenceEmbedding);

    /// Updates the memory and returns the probabilities for the chunk's core. `lc` and `rc` are the lengths
    /// of the left and right context in encoder frames. If the output is too short, throws Nemotron3Error
    /// `invalidState` and changes nothing.
    Nemotron3ChunkResult update(SpeakerMemory& state, const Nemotron3Models::Output& output, std::int64_t lc,
                                std::int64_t rc) const;

private:
    SpeakerMemorySettings settings_;
    std::int64_t upsampleFactor_;
    std::vector<float> silenceEmbedding_;
};

} // namespace vantor
