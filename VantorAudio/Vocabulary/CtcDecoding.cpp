#include "VantorAudio/Vocabulary/CtcDecoding.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Models/MLMultiArray.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/LogitsArgmax.h"
#include "VantorAudio/Vocabulary/ARPALanguageModel.h"

#include <algorithm>
#include <limits>
#include <map>
#include <numeric>
#include <utility>
#include <vector>

namespace vantor {

using VDSPOperations::logAddExp;

namespace {

constexpr float minusInfinity = -std::numeric_limits<float>::infinity();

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

/// A possible text: all alignments with the frames so far that yield the same tokens.
struct CtcBeam {
    std::vector<int> prefix;
    float pBlank = minusInfinity;    ///< log probability of the alignments that end with a blank
    float pNonBlank = minusInfinity; ///< log probability of the others
    /// The language model's score for the complete words.
    float lmScore = 0;
    std::string word = {}; ///< the word that isn't complete yet
    std::optional<std::string> prevWord = {};

    float totalAcoustic() const { return logAddExp(pBlank, pNonBlank); }
    float total() const { return totalAcoustic() + lmScore; }
};

/// The beams (possible texts) of one frame, in order of creation.
class Beams {
public:
    /// Returns the beam with these tokens. If it is new, copies the state of its words from `origin`.
    CtcBeam& at(const std::vector<int>& prefix, const CtcBeam& origin) {
        const auto [entry, isNew] = indices_.try_emplace(prefix, beams_.size());
        if (isNew)
            beams_.push_back(
                {prefix, minusInfinity, minusInfinity, origin.lmScore, origin.word, origin.prevWord});
        return beams_[entry->second];
    }
    std::vector<CtcBeam> best(int count) {
        std::vector<std::pair<float, std::size_t>> order;
        for (std::size_t i = 0; i < beams_.size(); ++i) order.emplace_back(-beams_[i].total(), i);
        std::ranges::stable_sort(order, {}, &std::pair<float, std::size_t>::first);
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

    void finishWord(CtcBeam& beam) const {
        if (!lm_ || beam.word.empty()) return;
        beam.lmScore += settings_.wordBonus + settings_.lmWeight * lm_->score(beam.word, beam.prevWord);
        beam.prevWord = std::exchange(beam.word, {});
    }
    /// Returns a beam without tokens that has the words of `beam`, continued with this piece.
    CtcBeam continued(const CtcBeam& beam, std::string_view piece) const {
        CtcBeam next{{}, minusInfinity, minusInfinity, beam.lmScore, beam.word, beam.prevWord};
        if (!lm_) return next;
        if (piece.starts_with(ASRConstants::sentencePieceWordBoundary)) {
            finishWord(next);
            piece.remove_prefix(ASRConstants::sentencePieceWordBoundary.size());
        }
        next.word += piece;
        return next;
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
    return textOf(LogitsArgmax::argmaxPerFrame(logProbs, std::numeric_limits<std::int64_t>::max()),
                  vocabulary, blankId);
}

std::string ctcBeamSearch(CtcRows logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm, const CtcBeamSettings& settings) {
    const WordScores words(lm, settings);
    std::vector<CtcBeam> beams{{{}, 0}};
    for (const std::vector<float>& row : logProbs) {
        const bool hasBlank = blankId >= 0 && std::size_t(blankId) < row.size();
        const float blank = hasBlank ? row[std::size_t(blankId)] : minusInfinity;
        const std::vector<int> candidates = bestTokens(row, blankId, settings.tokenCandidates);
        Beams next;
        const auto add = [](float& probability, float more) { probability = logAddExp(probability, more); };
        for (const CtcBeam& beam : beams) {
            const float acoustic = beam.totalAcoustic();
            // A blank adds nothing to the text.
            add(next.at(beam.prefix, beam).pBlank, blank + acoustic);
            for (const int token : candidates) {
                const float score = row[std::size_t(token)];
                const auto piece = vocabulary.find(token);
                const CtcBeam origin =
                    words.continued(beam, piece == vocabulary.end() ? std::string_view() : piece->second);
                std::vector<int> longer = beam.prefix;
                longer.push_back(token);
                // A repeated token counts as the same one, unless there is a blank in between.
                const bool repeats = !beam.prefix.empty() && beam.prefix.back() == token;
                if (repeats) add(next.at(beam.prefix, beam).pNonBlank, beam.pNonBlank + score);
                add(next.at(longer, origin).pNonBlank, (repeats ? beam.pBlank : acoustic) + score);
            }
        }
        beams = next.best(settings.beamWidth);
    }
    for (CtcBeam& beam : beams) words.finishWord(beam);
    const auto best = std::ranges::max_element(beams, {}, &CtcBeam::total);
    return best == beams.end() ? "" : decodeTokens(best->prefix, vocabulary);
}

std::string ctcBeamSearch(const platform::MLMultiArray& logProbs, const TokenPieces& vocabulary, int blankId,
                          const ARPALanguageModel* lm, const CtcBeamSettings& settings) {
    return ctcBeamSearch(LogitsArgmax::leadingRows(logProbs, std::numeric_limits<std::int64_t>::max()),
                         vocabulary, blankId, lm, settings);
}

} // namespace vantor
