#pragma once

#include "VantorAudio/ModelHub/Repo.h"

#include <array>
#include <cstdint>

namespace vantor {

/// The model sets of StreamingEouAsrManager, which differ in the length of a window.
enum class StreamingChunkSize { ms160, ms320, ms1280 };

/// The sizes of a model set, and where to find it. Samples are at 16 kHz.
struct StreamingChunkGeometry {
    std::int64_t chunkSamples; ///< length of a window
    std::int64_t shiftSamples; ///< from one window to the next
    int melFrames;             ///< mel frames in a window
    int validOutputLen;        ///< encoder frames of a window to decode; those after them are look-ahead
    int preCacheSize;          ///< mel frames of the previous window that the encoder gets again
    int durationMs;            ///< length of a window, for display
    const char* modelSubdirectory;
    Repo repo;

    /// Returns the duration of an encoder frame in milliseconds, rounded to the nearest.
    constexpr int frameDurationMs() const {
        constexpr std::int64_t sampleRate = 16000;
        const std::int64_t divisor = validOutputLen * sampleRate;
        return int((shiftSamples * 1000 + divisor / 2) / divisor);
    }
};
constexpr StreamingChunkGeometry geometry(StreamingChunkSize size) {
    // ms320 is named after its shift, the others after a window's length. The columns are:
    // chunkSamples, shiftSamples, melFrames, validOutputLen, preCacheSize, durationMs, subdirectory, repo
    constexpr std::array geometries{
        StreamingChunkGeometry{2560, 1280, 17, 2, 16, 160, "160ms", Repo::parakeetEou160},
        StreamingChunkGeometry{10080, 5120, 64, 4, 9, 630, "320ms", Repo::parakeetEou320},
        StreamingChunkGeometry{20480, 20480, 129, 16, 16, 1280, "1280ms", Repo::parakeetEou1280}};
    return geometries[std::size_t(size)];
}
constexpr Repo repo(StreamingChunkSize size) { return geometry(size).repo; }

} // namespace vantor
