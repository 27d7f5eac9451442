#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"
#include "VantorAudio/Vocabulary/CtcDPAlgorithm.h"

#include <string>

namespace platform {
class MLMultiArray;
}

namespace vantor {

struct ARPALanguageModel;

/// Returns the text that results from the most likely token in each frame. `blankId` is the token that stands
/// for no output.
std::string ctcGreedyDecode(CtcRows logProbs, const TokenPieces& vocabulary, int blankId);
/// The same for a model's output of shape [1, frames, tokens]. Throws platform::MLModelError if it doesn't
/// have three dimensions.
std::string ctcGreedyDecode(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary,
                            int blankId);

struct CtcBeamSettings {
    int beamWidth = 10;       ///< texts kept from one frame to the next
    int tokenCandidates = 40; ///< tokens tried in each frame
    float lmWeight = 0.3f;    ///< weight of the language model's scores
    float wordBonus = 0;      ///< added for each word if there is a language model
};
/// Returns the most likely text. The same text can result from different tokens in the frames, whose
/// probabilities are added up. With a language model, the likelihood of the words counts, too.
std::string ctcBeamSearch(CtcRows logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm = nullptr, const CtcBeamSettings& settings = {});
std::string ctcBeamSearch(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm = nullptr, const CtcBeamSettings& settings = {});

} // namespace vantor
