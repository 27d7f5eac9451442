#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace auralex {

/// A piece of a longer recording, as 16 kHz mono samples.
struct AudioChunk {
    /// Refers to samples that the caller keeps alive.
    AudioChunk(std::int64_t seekOffsetIndex, std::span<const float> audioSamples)
        : seekOffsetIndex(seekOffsetIndex), audioSamples(audioSamples) {}
    /// Owns its samples; copies share them.
    AudioChunk(std::int64_t seekOffsetIndex, std::vector<float>&& samples)
        : seekOffsetIndex(seekOffsetIndex),
          owned(std::make_shared<const std::vector<float>>(std::move(samples))),
          audioSamples(*owned) {}

    std::int64_t seekOffsetIndex;                    ///< position of the first sample in the whole recording
    std::shared_ptr<const std::vector<float>> owned; ///< the samples, if the chunk owns them
    std::span<const float> audioSamples;
};

} // namespace auralex
