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

/// Errors in seconds, counted once for each speaker.
struct DERResult {
    double der = 0;       ///< all errors by speech, 0 without speech
    double confusion = 0; ///< the wrong speaker
    double falseAlarm = 0;
    double miss = 0;
    double totalRefSpeech = 0;
    std::map<std::string, std::string> mapping; ///< who is meant by the speakers of the hypothesis
    bool operator==(const DERResult&) const = default;
};

namespace DiarizationDER {

/// The diarization error rate. Names of the two sides have nothing to do with each other. Half a `collar` on
/// each side of the reference's boundaries doesn't count. Throws std::invalid_argument for a step that isn't
/// above 0, a negative collar, and more time than frames can count.
DERResult compute(std::span<const DERSpeakerSegment> ref, std::span<const DERSpeakerSegment> hyp,
                  double frameStep = 0.01, double collar = 0);

} // namespace DiarizationDER
} // namespace vantor
