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

/// The result of one attempt to decode a window. Empty by default.
struct DecodingResult {
    std::string language;
    std::map<std::string, float> languageProbs; ///< by code, when the language was detected
    std::vector<int> tokens;
    std::vector<TokenLogProbs> tokenLogProbs; ///< one per token
    std::string text;
    float avgLogProb = 0;
    float noSpeechProb = 0;
    float temperature = 0;
    float compressionRatio = 0;
    std::optional<DecodingCache> cache;
    std::optional<TranscriptionTimings> timings;
    std::optional<DecodingFallback> fallback;
    bool isCutShort = false; ///< the window has more text than the decoder can hold
};

} // namespace auralex
