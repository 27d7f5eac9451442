#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"
#include "VantorAudio/Vocabulary/CtcDPAlgorithm.h"

#include <string>

namespace platform {
class MLMultiArray;
}

namespace vantor {

struct ARPALanguageModel;

/// Returns the text of the most likely token in each frame.
std::string ctcGreedyDecode(CtcRows logProbs, const TokenPieces& vocabulary, int blankId);
/// The same for a model's output, [1, frames, tokens]. Throws platform::MLModelError for another rank.
std::string ctcGreedyDecode(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary,
                            int blankId);

struct CtcBeamSettings {
    int beamWidth = 10;       ///< texts kept from one frame to the next
    int tokenCandidates = 40; ///< tokens tried in each frame
    float lmWeight = 0.3f;
    float wordBonus = 0; ///< for each word, with a language model
};
/// Returns the most likely text, over all its alignments. A language model also scores the words.
std::string ctcBeamSearch(CtcRows logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm = nullptr, const CtcBeamSettings& settings = {});
std::string ctcBeamSearch(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm = nullptr, const CtcBeamSettings& settings = {});

} // namespace vantor
