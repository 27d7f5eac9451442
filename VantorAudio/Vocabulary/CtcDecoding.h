#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"
#include "VantorAudio/Vocabulary/CtcDPAlgorithm.h"

#include <string>

namespace platform {
class MLMultiArray;
}

namespace vantor {

struct ARPALanguageModel;

/// The text of the best token of each frame.
std::string ctcGreedyDecode(CtcRows logProbs, const TokenPieces& vocabulary, int blankId);
/// The same for what a model gave: [1, frames, tokens]. Throws platform::MLModelError for another rank.
std::string ctcGreedyDecode(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary,
                            int blankId);

struct CtcBeamSettings {
    int beamWidth = 10;       ///< texts that are kept from one frame to the next
    int tokenCandidates = 40; ///< tokens that are tried in each frame
    float lmWeight = 0.3f;
    float wordBonus = 0; ///< for each word, with a language model
};
/// The most likely text, all ways to read it together; with a language model, that of its words counts too.
std::string ctcBeamSearch(CtcRows logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm = nullptr, const CtcBeamSettings& settings = {});
std::string ctcBeamSearch(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm = nullptr, const CtcBeamSettings& settings = {});

} // namespace vantor
