#pragma once

#include "Auralex/Text/TokenSampling.h"

#include <cstdint>
#include <vector>

namespace auralex {

/// Settings for a beam search, which would follow the `beamSize` best texts at once. The search isn't
/// implemented: sampling throws WhisperError.
class BeamSearchTokenSampler : public TokenSampling {
public:
    /// Throws WhisperError if `beamSize` times `patience` is less than one candidate.
    BeamSearchTokenSampler(int beamSize, int eotToken, float patience);

    void reset() { finishedSequences.clear(); }
    SamplingResult update(const std::vector<int>& tokens, const platform::MLMultiArray& logits,
                          const std::vector<float>& logProbs) override;
    void finalize(std::vector<int>& tokens, std::vector<float>& logProbs) override;

    int beamSize;
    int eotToken;
    float patience;
    std::int64_t maxCandidates;           ///< `beamSize` times `patience`, rounded down
    std::vector<float> finishedSequences; ///< always empty, as the search isn't implemented
};

} // namespace auralex
