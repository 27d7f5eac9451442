#include "Auralex/Models/TranscriptionTimings.h"

#include "Platform/System/Date.h"

#include <utility>

namespace auralex {

namespace {

using T = TranscriptionTimings;
constexpr std::pair<const char*, double T::*> fields[] = {
    {"pipelineStart", &T::pipelineStart},
    {"firstTokenTime", &T::firstTokenTime},
    {"inputAudioSeconds", &T::inputAudioSeconds},
    {"modelLoading", &T::modelLoading},
    {"prewarmLoadTime", &T::prewarmLoadTime},
    {"encoderLoadTime", &T::encoderLoadTime},
    {"decoderLoadTime", &T::decoderLoadTime},
    {"encoderSpecializationTime", &T::encoderSpecializationTime},
    {"decoderSpecializationTime", &T::decoderSpecializationTime},
    {"tokenizerLoadTime", &T::tokenizerLoadTime},
    {"audioLoading", &T::audioLoading},
    {"audioProcessing", &T::audioProcessing},
    {"logmels", &T::logmels},
    {"encoding", &T::encoding},
    {"decodingInit", &T::decodingInit},
    {"decodingLoop", &T::decodingLoop},
    {"decodingPredictions", &T::decodingPredictions},
    {"decodingFiltering", &T::decodingFiltering},
    {"decodingSampling", &T::decodingSampling},
    {"decodingFallback", &T::decodingFallback},
    {"decodingWindowing", &T::decodingWindowing},
    {"decodingKvCaching", &T::decodingKvCaching},
    {"decodingWordTimestamps", &T::decodingWordTimestamps},
    {"decodingNonPrediction", &T::decodingNonPrediction},
    {"totalAudioProcessingRuns", &T::totalAudioProcessingRuns},
    {"totalLogmelRuns", &T::totalLogmelRuns},
    {"totalEncodingRuns", &T::totalEncodingRuns},
    {"totalDecodingLoops", &T::totalDecodingLoops},
    {"totalKVUpdateRuns", &T::totalKVUpdateRuns},
    {"totalTimestampAlignmentRuns", &T::totalTimestampAlignmentRuns},
    {"totalDecodingFallbacks", &T::totalDecodingFallbacks},
    {"totalDecodingWindows", &T::totalDecodingWindows},
    {"fullPipeline", &T::fullPipeline},
};
static_assert(sizeof(T) == sizeof fields / sizeof *fields * sizeof(double));

} // namespace

double absoluteTime() {
    constexpr double start2001 = 978'307'200;
    static const double bootTime =
        platform::Date::now().secondsSince1970 - start2001 - platform::clocks::uptimeSeconds();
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
