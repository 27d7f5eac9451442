#include "Auralex/Models/TranscriptionTimings.h"

#include "Platform/System/Date.h"

#include <utility>

namespace auralex {

namespace {

using Timings = TranscriptionTimings;
constexpr std::pair<const char*, double Timings::*> fields[] = {
    {"pipelineStart", &Timings::pipelineStart},
    {"firstTokenTime", &Timings::firstTokenTime},
    {"inputAudioSeconds", &Timings::inputAudioSeconds},
    {"modelLoading", &Timings::modelLoading},
    {"prewarmLoadTime", &Timings::prewarmLoadTime},
    {"encoderLoadTime", &Timings::encoderLoadTime},
    {"decoderLoadTime", &Timings::decoderLoadTime},
    {"encoderSpecializationTime", &Timings::encoderSpecializationTime},
    {"decoderSpecializationTime", &Timings::decoderSpecializationTime},
    {"tokenizerLoadTime", &Timings::tokenizerLoadTime},
    {"audioLoading", &Timings::audioLoading},
    {"audioProcessing", &Timings::audioProcessing},
    {"logmels", &Timings::logmels},
    {"encoding", &Timings::encoding},
    {"decodingInit", &Timings::decodingInit},
    {"decodingLoop", &Timings::decodingLoop},
    {"decodingPredictions", &Timings::decodingPredictions},
    {"decodingFiltering", &Timings::decodingFiltering},
    {"decodingSampling", &Timings::decodingSampling},
    {"decodingFallback", &Timings::decodingFallback},
    {"decodingWindowing", &Timings::decodingWindowing},
    {"decodingKvCaching", &Timings::decodingKvCaching},
    {"decodingWordTimestamps", &Timings::decodingWordTimestamps},
    {"decodingNonPrediction", &Timings::decodingNonPrediction},
    {"totalAudioProcessingRuns", &Timings::totalAudioProcessingRuns},
    {"totalLogmelRuns", &Timings::totalLogmelRuns},
    {"totalEncodingRuns", &Timings::totalEncodingRuns},
    {"totalDecodingLoops", &Timings::totalDecodingLoops},
    {"totalKVUpdateRuns", &Timings::totalKVUpdateRuns},
    {"totalTimestampAlignmentRuns", &Timings::totalTimestampAlignmentRuns},
    {"totalDecodingFallbacks", &Timings::totalDecodingFallbacks},
    {"totalDecodingWindows", &Timings::totalDecodingWindows},
    {"fullPipeline", &Timings::fullPipeline},
};
// Fails if a field is missing in the table above.
static_assert(sizeof(Timings) == std::size(fields) * sizeof(double));

} // namespace

double absoluteTime() {
    constexpr double secondsFrom1970To2001 = 978'307'200; // the times in results count from 2001
    // The clock may be changed while the program runs, so it is read only once.
    static const double bootTime =
        platform::Date::now().secondsSince1970 - secondsFrom1970To2001 - platform::clocks::uptimeSeconds();
    return bootTime + platform::clocks::uptimeSeconds();
}

TranscriptionTimings TranscriptionTimings::fromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    TranscriptionTimings timings;
    for (const auto& [name, field] : fields) timings.*field = record.required<double>(name);
    return timings;
}

platform::Json TranscriptionTimings::toJson() const {
    platform::Json::Object members;
    for (const auto& [name, field] : fields) members.emplace_back(name, this->*field);
    return members;
}

std::string_view description(TranscriptionState state) {
    switch (state) {
    case TranscriptionState::convertingAudio:
        return "Converting Audio";
    case TranscriptionState::transcribing:
        return "Transcribing";
    case TranscriptionState::finished:
        break;
    }
    return "Finished";
}

} // namespace auralex
