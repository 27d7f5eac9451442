#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"

#include <optional>
#include <set>
#include <span>
#include <string>

namespace vantor {

/// What a vocabulary tells about words.
struct WordRules {
    const std::optional<std::set<int>>& spliceSafeTokenIds; ///< nothing where no words are marked
    const TokenPieces& vocabulary;

    bool isPunctuation(const HeardToken& token) const;
    bool startsWord(const HeardToken& token) const;
    /// Where a word of a list begins; each token is one where no words are marked.
    bool beginsWord(const HeardToken& token) const { return !spliceSafeTokenIds || startsWord(token); }
};

/// Words that differ in case, accents or signs alone give the same text.
std::string comparableWord(std::span<const HeardToken> word, const TokenPieces& vocabulary);

struct NeighborWord {
    std::string text; ///< comparable
    int timestamp;    ///< frame of its start
};
/// The word at that place. Punctuation is passed over in the direction of `step`.
NeighborWord neighborWord(const HeardTokens& tokens, std::size_t from, int step, const WordRules& rules);

/// A stretch of speech without a token.
struct SeamGap {
    int startFrame, endFrame;
    std::optional<NeighborWord> leadWord; ///< nothing before the first token
    NeighborWord tailWord;
};
/// Those tokens of a window around the gap that belong into it: whole words that don't repeat the ones beside
/// it.
HeardTokens spliceCandidate(const HeardTokens& window, const SeamGap& gap, const WordRules& rules);
/// Whether most of it was heard clearly.
bool isConfidentSplice(const HeardTokens& candidate);

} // namespace vantor
