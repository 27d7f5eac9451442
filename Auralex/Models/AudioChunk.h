#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace auralex {

/// A piece of a longer recording, 16 kHz mono.
struct AudioChunk {
    /// Refers to samples that the caller keeps alive.
    AudioChunk(std::int64_t seekOffsetIndex, std::span<const float> audioSamples)
        : seekOffsetIndex(seekOffsetIndex), audioSamples(audioSamples) {}
    /// Owns its samples; copies share them.
    AudioChunk(std::int64_t seekOffsetIndex, std::vector<float>&& samples)
        : seekOffsetIndex(seekOffsetIndex),
          owned(std::make_shared<const std::vector<float>>(std::move(samples))),
          audioSamples(*owned) {}

    std::int64_t seekOffsetIndex; ///< position of its first sample in the whole recording
    std::shared_ptr<const std::vector<float>> owned;
    std::span<const float> audioSamples;
};

} // namespace auralex
