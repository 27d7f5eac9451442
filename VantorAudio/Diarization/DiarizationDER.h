#pragma once

#include <map>
#include <span>
#include <string>

namespace vantor {

/// One stretch of speech by one speaker. Times are in seconds.
struct DERSpeakerSegment {
    std::string speaker;
    double start = 0, end = 0;
    bool operator==(const DERSpeakerSegment&) const = default;
};

/// The errors of a diarization (who speaks when), in seconds. Overlapping speech counts once per speaker.
struct DERResult {
    double der = 0;        ///< diarization error rate: all errors divided by `totalRefSpeech`; 0 if that is 0
    double confusion = 0;  ///< speech attributed to the wrong speaker
    double falseAlarm = 0; ///< speech that the reference doesn't contain
    double miss = 0;       ///< speech that wasn't found
    double totalRefSpeech = 0;
    std::map<std::string, std::string> mapping; ///< from the hypothesis's speakers to the reference's
    bool operator==(const DERResult&) const = default;
};

namespace DiarizationDER {

/// Compares a diarization (`hyp`) with the correct one (`ref`), in frames of `frameStep` seconds. The two may
/// name the speakers differently. A stretch of `collar` seconds, centred on each start and end of a reference
/// segment, isn't scored. Throws std::invalid_argument if the step isn't positive, the collar is negative, or
/// there are 2^31 - 1 frames or more.
DERResult compute(std::span<const DERSpeakerSegment> ref, std::span<const DERSpeakerSegment> hyp,
                  double frameStep = 0.01, double collar = 0);

} // namespace DiarizationDER
} // namespace vantor
