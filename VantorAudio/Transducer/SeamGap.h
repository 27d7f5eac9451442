#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"

#include <optional>
#include <set>
#include <span>
#include <string>

namespace vantor {

/// Tells where words begin. In most vocabularies, the first token of a word is marked with "▁" or a space.
struct WordRules {
    /// The tokens before which the text may be cut: word starts and punctuation. Unset if the vocabulary
    /// doesn't mark words, as in Japanese.
    const std::optional<std::set<int>>& spliceSafeTokenIds;
    const TokenPieces& vocabulary;

    bool areWordsMarked() const { return spliceSafeTokenIds.has_value(); }
    /// Whether the text may be cut before this token. Always false if words aren't marked.
    bool mayCutBefore(const RecognizedToken& token) const {
        return areWordsMarked() && spliceSafeTokenIds->contains(token.token);
    }
    bool isPunctuation(const RecognizedToken& token) const;
    bool isMarkedWordStart(const RecognizedToken& token) const {
        return mayCutBefore(token) && !isPunctuation(token);
    }
    /// Whether a word begins with this token. If words aren't marked, each token counts as one.
    bool beginsWord(const RecognizedToken& token) const {
        return !areWordsMarked() || isMarkedWordStart(token);
    }
};

/// Returns a word's text for comparison, without differences in case, accents and punctuation.
std::string comparableWord(std::span<const RecognizedToken> word, const TokenPieces& vocabulary);

/// A word next to a gap.
struct NeighborWord {
    std::string text; ///< from `comparableWord`
    int timestamp;    ///< frame in which the word starts
};
enum class Direction { forwards, backwards };
/// Returns the word that contains the token at `index`. If that token is punctuation, returns the nearest
/// word in that direction.
NeighborWord neighborWord(const RecognizedTokens& tokens, std::size_t index, Direction direction,
                          const WordRules& rules);

/// A stretch of speech for which no tokens were found, often at a seam, where the tokens of two windows are
/// joined.
struct SeamGap {
    int startFrame, endFrame;             ///< `endFrame` is exclusive
    std::optional<NeighborWord> leadWord; ///< word before the gap; unset if the gap is at the start
    NeighborWord tailWord;                ///< word after the gap
};
/// The sound around the gap was decoded again, as `window`. Returns the tokens to insert into the gap: whole
/// words that don't repeat the words next to it.
RecognizedTokens spliceCandidate(const RecognizedTokens& window, const SeamGap& gap, const WordRules& rules);
/// Whether the median confidence of these tokens is at least 0.7, high enough to use them.
bool isConfidentSplice(const RecognizedTokens& candidate);

} // namespace vantor
