#pragma once

#include "Auralex/Models/DecodingInputs.h"
#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Models/TranscriptionSegment.h"
#include "Auralex/Models/TranscriptionTimings.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace auralex {

/// The text of one window, as decoded in one attempt.
struct DecodingResult {
    std::string language;
    /// Despite the name, the logarithms of the probabilities, by language code. The value is 0 if the
    /// language wasn't detected, but given or assumed.
    std::map<std::string, float> languageProbs;
    std::vector<int> tokens;
    std::vector<TokenLogProbs> tokenLogProbs; ///< one per token
    std::string text;
    float avgLogProb = 0;
    float noSpeechProb = 0; ///< probability of silence, which only custom decoders report
    float temperature = 0;
    float compressionRatio = 0; ///< high if the text repeats itself
    std::optional<DecodingCache> cache;
    std::optional<TranscriptionTimings> timings;
    std::optional<DecodingFallback> fallback; ///< set if the text has failed a quality test
    bool isCutShort = false;                  ///< whether the window has more text than the decoder can hold
};

} // namespace auralex
