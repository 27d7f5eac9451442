#include "VantorAudio/Vocabulary/CtcDecoding.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Models/MLMultiArray.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/LogitsArgmax.h"
#include "VantorAudio/Vocabulary/ARPALanguageModel.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <map>
#include <numeric>
#include <utility>
#include <vector>

namespace vantor {

using VDSPOperations::logAddExp;

namespace {

constexpr float minusInfinity = -std::numeric_limits<float>::infinity();
constexpr std::int64_t allFrames = std::numeric_limits<std::int64_t>::max();

/// Decodes one token per frame by the rules of CTC: merges repeated tokens, then drops blanks.
std::string textOf(const std::vector<int>& tokens, const TokenPieces& vocabulary, int blankId) {
    std::vector<int> ids;
    int previous = -1;
    for (const int token : tokens) {
        if (token != blankId && token != previous) ids.push_back(token);
        previous = token;
    }
    return decodeTokens(ids, vocabulary);
}

/// What the language model has to know of a possible text.
struct WordState {
    float lmScore = 0;            ///< the model's score for the complete words
    std::string currentWord = {}; ///< the word that isn't complete yet
    std::optional<std::string> prevWord = {};
};
/// A possible text. The same tokens may have been found in different frames, with or without a blank at the
/// end. Probabilities are logarithms.
struct CtcBeam {
    std::vector<int> prefix;         ///< the tokens so far
    float pBlank = minusInfinity;    ///< probability that the last frame is a blank
    float pNonBlank = minusInfinity; ///< probability that the last frame is the last token
    WordState words = {};

    float totalAcoustic() const { return logAddExp(pBlank, pNonBlank); }
    float total() const { return totalAcoustic() + words.lmScore; }
};

/// The beams (possible texts) of one frame, in order of creation.
class Beams {
public:
    /// Returns the beam with these tokens, whose words are `words`. Adds it if necessary.
    CtcBeam& at(const std::vector<int>& prefix, const WordState& words) {
        const auto [entry, isNew] = indices_.try_emplace(prefix, beams_.size());
        if (isNew) beams_.push_back({.prefix = prefix, .words = words});
        return beams_[entry->second];
    }
    std::vector<CtcBeam> best(int count) {
        std::vector<std::pair<float, std::size_t>> order; // scores with indices
        for (std::size_t i = 0; i < beams_.size(); ++i) order.emplace_back(beams_[i].total(), i);
        std::ranges::stable_sort(order, std::greater(), &std::pair<float, std::size_t>::first);
        order.resize(std::min(order.size(), std::size_t(std::max(count, 0))));
        std::vector<CtcBeam> kept;
        for (const auto& [score, index] : order) kept.push_back(std::move(beams_[index]));
        return kept;
    }

private:
    std::map<std::vector<int>, std::size_t> indices_;
    std::vector<CtcBeam> beams_;
};

/// Returns the `count` most likely tokens of a frame, without the blank.
std::vector<int> bestTokens(const std::vector<float>& row, int blankId, int count) {
    std::vector<int> tokens(row.size());
    std::iota(tokens.begin(), tokens.end(), 0);
    std::erase(tokens, blankId);
    const auto end = tokens.begin() + std::clamp<std::ptrdiff_t>(count, 0, std::ssize(tokens));
    std::partial_sort(tokens.begin(), end, tokens.end(), [&](int a, int b) {
        const float left = row[std::size_t(a)], right = row[std::size_t(b)];
        return left > right || (left == right && a < b);
    });
    tokens.erase(end, tokens.end());
    return tokens;
}

/// Scores words once they are complete: when the next one begins, or at the end.
class WordScores {
public:
    WordScores(const ARPALanguageModel* lm, const CtcBeamSettings& settings) : lm_(lm), settings_(settings) {}

    void finishWord(WordState& state) const {
        if (!lm_ || state.currentWord.empty()) return;
        state.lmScore +=
            settings_.wordBonus + settings_.lmWeight * lm_->score(state.currentWord, state.prevWord);
        state.prevWord = std::exchange(state.currentWord, {});
    }
    /// Returns the state after adding the text of another token.
    WordState continued(WordState state, std::string_view piece) const {
        if (!lm_) return state;
        if (piece.starts_with(ASRConstants::sentencePieceWordBoundary)) {
            finishWord(state);
            piece.remove_prefix(ASRConstants::sentencePieceWordBoundary.size());
        }
        state.currentWord += piece;
        return state;
    }

private:
    const ARPALanguageModel* const lm_;
    const CtcBeamSettings& settings_;
};

} // namespace

std::string ctcGreedyDecode(CtcRows logProbs, const TokenPieces& vocabulary, int blankId) {
    std::vector<int> tokens;
    for (const std::vector<float>& row : logProbs)
        if (!row.empty()) tokens.push_back(int(platform::indexOfGreatest(row)));
    return textOf(tokens, vocabulary, blankId);
}

std::string ctcGreedyDecode(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary,
                            int blankId) {
    return textOf(LogitsArgmax::argmaxPerFrame(logProbs, allFrames), vocabulary, blankId);
}

std::string ctcBeamSearch(CtcRows logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm, const CtcBeamSettings& settings) {
    const WordScores wordScores(lm, settings);
    constexpr float certain = 0; // the logarithm of 1
    std::vector<CtcBeam> beams{{.prefix = {}, .pBlank = certain}};
    for (const std::vector<float>& row : logProbs) {
        const bool hasBlank = blankId >= 0 && std::size_t(blankId) < row.size();
        const float blank = hasBlank ? row[std::size_t(blankId)] : minusInfinity;
        const std::vector<int> candidates = bestTokens(row, blankId, settings.tokenCandidates);
        Beams next;
        // Probabilities are logarithms, so "+" multiplies them.
        const auto addTo = [](float& sum, float probability) { sum = logAddExp(sum, probability); };
        for (const CtcBeam& beam : beams) {
            const float pTotal = beam.totalAcoustic();
            // A blank adds nothing to the text.
            addTo(next.at(beam.prefix, beam.words).pBlank, blank + pTotal);
            for (const int token : candidates) {
                const float score = row[std::size_t(token)];
                const auto piece = vocabulary.find(token);
                const WordState longerWords = wordScores.continued(
                    beam.words, piece == vocabulary.end() ? std::string_view() : piece->second);
                std::vector<int> longerPrefix = beam.prefix;
                longerPrefix.push_back(token);
                // If a token is repeated without a blank in between, it is still the same one.
                const bool repeats = !beam.prefix.empty() && beam.prefix.back() == token;
                if (repeats) addTo(next.at(beam.prefix, beam.words).pNonBlank, beam.pNonBlank + score);
                const float pBefore = repeats ? beam.pBlank : pTotal;
                addTo(next.at(longerPrefix, longerWords).pNonBlank, pBefore + score);
            }
        }
        beams = next.best(settings.beamWidth);
    }
    for (CtcBeam& beam : beams) wordScores.finishWord(beam.words);
    const auto best = std::ranges::max_element(beams, {}, &CtcBeam::total);
    return best == beams.end() ? "" : decodeTokens(best->prefix, vocabulary);
}

std::string ctcBeamSearch(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm, const CtcBeamSettings& settings) {
    return ctcBeamSearch(LogitsArgmax::leadingRows(logProbs, allFrames), vocabulary, blankId, lm, settings);
}

} // namespace vantor
