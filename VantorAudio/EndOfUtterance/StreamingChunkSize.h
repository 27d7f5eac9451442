#pragma once

#include "VantorAudio/ModelHub/Repo.h"

#include <array>
#include <cstdint>

namespace vantor {

/// The three builds of the recogniser that detects the end of an utterance.
enum class StreamingChunkSize { ms160, ms320, ms1280 };

/// The sizes of a build. Sample counts are at 16 kHz.
struct StreamingChunkGeometry {
    std::int64_t chunkSamples; ///< one window
    std::int64_t shiftSamples; ///< from one window to the next
    int melFrames;             ///< of a window
    int validOutputLen;        ///< encoder frames of a window that are decoded; the rest is look-ahead
    int preCacheSize;
    int durationMs; ///< for display; of the window, not of the shift
    const char* modelSubdirectory;
    Repo repo;

    /// Returns the duration of an encoder frame, rounded.
    constexpr int frameDurationMs() const {
        return int((shiftSamples * 1000 + validOutputLen * 8000) / (validOutputLen * 16000));
    }
};
constexpr StreamingChunkGeometry geometry(StreamingChunkSize size) {
    constexpr std::array geometries{
        StreamingChunkGeometry{2560, 1280, 17, 2, 16, 160, "160ms", Repo::parakeetEou160},
        StreamingChunkGeometry{10080, 5120, 64, 4, 9, 630, "320ms", Repo::parakeetEou320},
        StreamingChunkGeometry{20480, 20480, 129, 16, 16, 1280, "1280ms", Repo::parakeetEou1280}};
    return geometries[std::size_t(size)];
}

} // namespace vantor
