#include "Auralex/Text/BeamSearchTokenSampler.h"

#include "Auralex/Models/WhisperError.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

namespace auralex {

BeamSearchTokenSampler::BeamSearchTokenSampler(int beamSize, int eotToken, float patience)
    : beamSize(beamSize),
      eotToken(eotToken),
      patience(patience),
      maxCandidates(platform::numbers::truncated(static_cast<float>(beamSize) * patience).value_or(0)) {
    if (maxCandidates <= 0)
        throw WhisperError(WhisperError::Case::decodingFailed,
                           fmt::format("Invalid beam size {} or patience {}", beamSize,
                                       platform::numbers::toText(patience, /*keepsPointZero=*/true)));
}

// Only the settings of a beam search exist so far, not the search itself. The messages name the missing
// function and its arguments.
SamplingResult BeamSearchTokenSampler::update(const std::vector<int>&, const platform::MLMultiArray&,
                                              const std::vector<float>&) {
    throw WhisperError(WhisperError::Case::decodingFailed,
                       "Not implemented: update(tokens:logits:logProbs:)");
}

void BeamSearchTokenSampler::finalize(std::vector<int>&, std::vector<float>&) {
    throw WhisperError(WhisperError::Case::decodingFailed, "Not implemented: finalize(tokens:logProbs:)");
}

} // namespace auralex
