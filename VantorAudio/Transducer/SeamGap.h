#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"

#include <optional>
#include <set>
#include <span>
#include <string>

namespace vantor {

/// How a vocabulary marks words.
struct WordRules {
    const std::optional<std::set<int>>& spliceSafeTokenIds; ///< unset if the vocabulary doesn't mark words
    const TokenPieces& vocabulary;

    bool isPunctuation(const RecognizedToken& token) const;
    bool startsWord(const RecognizedToken& token) const;
    /// Whether a word begins with this token. If words aren't marked, each token is one.
    bool beginsWord(const RecognizedToken& token) const { return !spliceSafeTokenIds || startsWord(token); }
};

/// Returns the same text for words that differ only in case, accents or punctuation.
std::string comparableWord(std::span<const RecognizedToken> word, const TokenPieces& vocabulary);

struct NeighborWord {
    std::string text; ///< from `comparableWord`
    int timestamp;    ///< frame of its start
};
/// Returns the word at `from`. Skips punctuation in the direction of `step`.
NeighborWord neighborWord(const RecognizedTokens& tokens, std::size_t from, int step, const WordRules& rules);

/// A stretch of speech without tokens.
struct SeamGap {
    int startFrame, endFrame;
    std::optional<NeighborWord> leadWord; ///< unset before the first token
    NeighborWord tailWord;
};
/// Returns those tokens of a window around the gap that fill it: whole words that don't repeat adjacent ones.
RecognizedTokens spliceCandidate(const RecognizedTokens& window, const SeamGap& gap, const WordRules& rules);
/// Whether most of the tokens have a high confidence.
bool isConfidentSplice(const RecognizedTokens& candidate);

} // namespace vantor
