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

// Terms with fewer tokens than this "pivot" get a smaller context biasing weight (cbw): it is multiplied by
// (tokens / pivot) ^ exponent. With the default pivot of 1, there are no such terms.
std::int64_t defaultShortTermCbwTaperPivot() {
    constexpr bool allowPlus = true;
    const auto value = platform::environment::get("VANTOR_CBW_TAPER_PIVOT");
    return value ? platform::numbers::parseInteger(*value, allowPlus).value_or(1) : 1;
}

float defaultShortTermCbwTaperExponent() { return envFloat("VANTOR_CBW_TAPER_EXP", 2); }

// The "spotter rescue" proposes terms that are heard in the audio, even if no word looks like them.
bool defaultSpotterRescueEnabled() {
    const std::string value =
        platform::text::lowercased(platform::environment::get("VANTOR_SPOTTER_RESCUE").value_or(""));
    return value != "0" && value != "false" && value != "no" && value != "off";
}
float defaultSpotterRescueMinSimilarity() { return envFloat("VANTOR_SPOTTER_MIN_SIM", 0); }
float defaultSpotterRescueMultiWordMinSimilarity() { return envFloat("VANTOR_SPOTTER_MIN_SIM_MULTI", 0); }

VocabSizeConfig rescorerConfig(std::size_t vocabSize) {
    const float minSimilarity = vocabSize > extraLargeVocabThreshold ? 0.6f
                                : vocabSize > largeVocabThreshold    ? 0.55f
                                                                     : 0.5f;
    return {.minSimilarity = minSimilarity, .cbw = 4.5f}; // cbw: context biasing weight
}

} // namespace vantor::ContextBiasingConstants
