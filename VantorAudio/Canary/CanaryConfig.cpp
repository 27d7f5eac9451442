#include "VantorAudio/Canary/CanaryConfig.h"

#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

namespace vantor {

std::optional<CanaryLanguage> canaryLanguage(std::string_view code) {
    const auto found = std::ranges::find(canaryLanguages, code, &CanaryLanguageInfo::rawValue);
    return found == canaryLanguages.end() ? std::nullopt
                                          : std::optional(CanaryLanguage(found - canaryLanguages.begin()));
}

CanaryConfig::Prompt CanaryConfig::makePrompt(CanaryLanguage source, CanaryLanguage target, bool pnc) {
    const CanaryLanguageInfo &from = languageInfo(source), &to = languageInfo(target);
    if (source != target && source != CanaryLanguage::english && target != CanaryLanguage::english)
        throw ASRError::processingFailed(fmt::format(
            "canary-1b-v2 only supports translation to or from English; {}→{} is not a trained task",
            from.rawValue, to.rawValue));
    // The first four tokens begin every prompt. Those after the languages mean: with or without punctuation
    // and capitals (`pnc`), numbers as spoken, no times, no speakers.
    return {16053, 7, 4, 16, from.tokenId, to.tokenId, pnc ? 5 : 6, 9, 11, 13};
}

VadSegmentationConfig CanaryConfig::vadSegmentation(double minSilence) {
    VadSegmentationConfig config;
    config.minSilenceDuration = minSilence;
    config.maxSpeechDuration = std::numeric_limits<double>::infinity();
    config.validate();
    return config;
}

} // namespace vantor
