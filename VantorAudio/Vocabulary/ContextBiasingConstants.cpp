#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"

#include "Platform/System/Environment.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/FloatText.h"

namespace vantor::ContextBiasingConstants {

namespace {

float envFloat(std::string_view name, float fallback) {
    const auto value = platform::environment::get(name);
    return value ? parseFloat(*value).value_or(fallback) : fallback;
}

} // namespace

std::int64_t defaultShortTermCbwTaperPivot() {
    const auto value = platform::environment::get("VANTOR_CBW_TAPER_PIVOT");
    return value ? platform::numbers::parseInteger(*value, true).value_or(1) : 1;
}

float defaultShortTermCbwTaperExponent() { return envFloat("VANTOR_CBW_TAPER_EXP", 2); }
float defaultSpotterRescueMinSimilarity() { return envFloat("VANTOR_SPOTTER_MIN_SIM", 0); }
float defaultSpotterRescueMultiWordMinSimilarity() { return envFloat("VANTOR_SPOTTER_MIN_SIM_MULTI", 0); }

bool defaultSpotterRescueEnabled() {
    const std::string value =
        platform::text::lowercased(platform::environment::get("VANTOR_SPOTTER_RESCUE").value_or(""));
    return value != "0" && value != "false" && value != "no" && value != "off";
}

VocabSizeConfig rescorerConfig(std::size_t vocabSize) {
    // The settings are the minimum similarity and the bias towards terms (cbw).
    constexpr float cbw = 4.5f;
    if (vocabSize > extraLargeVocabThreshold) return {0.6f, cbw};
    if (vocabSize > largeVocabThreshold) return {0.55f, cbw};
    return {0.5f, cbw};
}

} // namespace vantor::ContextBiasingConstants
