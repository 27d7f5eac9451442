#pragma once

#include <map>
#include <span>
#include <string>

namespace vantor {

/// Times are seconds.
struct DERSpeakerSegment {
    std::string speaker;
    double start = 0, end = 0;
    bool operator==(const DERSpeakerSegment&) const = default;
};

/// Errors in seconds. Overlapping speech counts once per speaker.
struct DERResult {
    double der = 0;       ///< all errors divided by `totalRefSpeech`, 0 without speech
    double confusion = 0; ///< speech attributed to the wrong speaker
    double falseAlarm = 0;
    double miss = 0;
    double totalRefSpeech = 0;
    std::map<std::string, std::string> mapping; ///< from hypothesis to reference speakers
    bool operator==(const DERResult&) const = default;
};

namespace DiarizationDER {

/// Returns the diarization error rate. The two sides may name the speakers differently. Half a `collar` on
/// each side of the reference's boundaries isn't scored. Throws std::invalid_argument if the step isn't above
/// 0, the collar is negative, or there are too many frames.
DERResult compute(std::span<const DERSpeakerSegment> ref, std::span<const DERSpeakerSegment> hyp,
                  double frameStep = 0.01, double collar = 0);

} // namespace DiarizationDER
} // namespace vantor
