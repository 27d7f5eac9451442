#pragma once

#include <optional>
#include <string>

namespace platform {
class Json;
}

namespace vantor {

/// How long the stages of a recognition took and what it cost.
struct ASRPerformanceMetrics {
    double preprocessorTime = 0; ///< seconds, like those below
    double encoderTime = 0;
    double decoderTime = 0;
    double totalProcessingTime = 0;
    float rtfx = 0; ///< times faster than the sound plays
    float peakMemoryMB = 0;
    std::optional<float> gpuUtilization; ///< per cent

    /// Eight lines for people.
    std::string summary() const;

    /// Throws platform::JsonError unless every field but the last is there.
    static ASRPerformanceMetrics fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const ASRPerformanceMetrics&) const = default;
};

} // namespace vantor
