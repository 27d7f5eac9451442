#pragma once

#include <optional>
#include <string>

namespace platform {
class Json;
}

namespace vantor {

/// How long each stage of a recognition took, in seconds, and the resources that it used.
struct ASRPerformanceMetrics {
    double preprocessorTime = 0;
    double encoderTime = 0;
    double decoderTime = 0;
    double totalProcessingTime = 0;
    float rtfx = 0; ///< speed as a multiple of real time
    float peakMemoryMB = 0;
    std::optional<float> gpuUtilization; ///< per cent

    /// Returns a readable summary of eight lines.
    std::string summary() const;

    /// Throws platform::JsonError if any value is missing, except for `gpuUtilization`.
    static ASRPerformanceMetrics fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const ASRPerformanceMetrics&) const = default;
};

} // namespace vantor
