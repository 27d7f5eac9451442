#include "VantorAudio/Recognition/ASRPerformanceMetrics.h"

#include "Platform/Json/Json.h"
#include "Platform/Text/Numbers.h"

namespace vantor {

std::string ASRPerformanceMetrics::summary() const {
    using platform::numbers::fixed;
    return "Performance Metrics:\n- Preprocessor: " + fixed(preprocessorTime, 3) +
           "s\n- Encoder: " + fixed(encoderTime, 3) + "s\n- Decoder: " + fixed(decoderTime, 3) +
           "s\n- Total: " + fixed(totalProcessingTime, 3) + "s\n- RTFx: " + fixed(rtfx, 1) +
           "x real-time\n- Peak Memory: " + fixed(peakMemoryMB, 1) +
           " MB\n- GPU Utilization: " + (gpuUtilization ? fixed(*gpuUtilization, 1) + "%" : "N/A");
}

ASRPerformanceMetrics ASRPerformanceMetrics::fromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    return {record.required<double>("preprocessorTime"),
            record.required<double>("encoderTime"),
            record.required<double>("decoderTime"),
            record.required<double>("totalProcessingTime"),
            record.required<float>("rtfx"),
            record.required<float>("peakMemoryMB"),
            record.optional<float>("gpuUtilization")};
}

platform::Json ASRPerformanceMetrics::toJson() const {
    platform::Json json = platform::Json::object({{"preprocessorTime", preprocessorTime},
                                                  {"encoderTime", encoderTime},
                                                  {"decoderTime", decoderTime},
                                                  {"totalProcessingTime", totalProcessingTime},
                                                  {"rtfx", rtfx},
                                                  {"peakMemoryMB", peakMemoryMB}});
    if (gpuUtilization) json.set("gpuUtilization", *gpuUtilization);
    return json;
}

} // namespace vantor
