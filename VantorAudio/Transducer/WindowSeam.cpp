#include "VantorAudio/Transducer/WindowSeam.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/StringUtils.h"
#include "VantorAudio/Recognition/WordBoundary.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace vantor::WindowSeam {

namespace text = platform::text;
using ASRConstants::sentencePieceWordBoundary;

namespace {

/// Whether the piece is only punctuation, with or without a leading "▁" or space.
bool isPunctuation(std::string_view piece) {
    piece = text::trimmed(stripWordBoundaryPrefix(piece), text::Space::blanks);
    for (std::size_t position = 0; position < piece.size();)
        if (!platform::codepoints::isPunctuation(platform::utf8::next(piece, position))) return false;
    return !piece.empty();
}

/// Punctuation that can be part of a word: don't, twenty-one, 'cause.
bool canBelongToWord(std::string_view punctuationMark) {
    return punctuationMark == "'" || punctuationMark == "’" || punctuationMark == "-";
}

/// Whether the piece at `index` continues a word and isn't only punctuation. False beyond the end.
bool isInnerPiece(const Pieces& pieces, std::size_t index) {
    return index < pieces.size() && !isWordBoundary(pieces[index]) && !isPunctuation(pieces[index]);
}

/// Whether a word starts at `index`. A word can start with punctuation, as in 'cause.
bool startsWord(const Pieces& pieces, std::size_t index) {
    const std::string_view piece = pieces[index];
    if (!isWordBoundary(piece)) return false;
    if (!isPunctuation(piece)) return true;
    const std::string punctuationMark = text::replacing(piece, sentencePieceWordBoundary, "");
    return canBelongToWord(text::trimmed(punctuationMark, text::Space::blanks)) &&
           isInnerPiece(pieces, index + 1);
}

/// Returns the first index, from `index` on, where the word doesn't continue.
std::size_t endOfWord(const Pieces& pieces, std::size_t index) {
    while (isInnerPiece(pieces, index) ||
           (index < pieces.size() && canBelongToWord(pieces[index]) && isInnerPiece(pieces, index + 1)))
        ++index;
    return index;
}

/// Returns the word with these pieces, in lower case and without surrounding punctuation.
std::string spellingOf(const Pieces& pieces, std::size_t first, std::size_t end) {
    std::string word;
    for (std::size_t i = first; i < end; ++i) word += pieces[i];
    word = text::replacing(text::replacing(word, sentencePieceWordBoundary, " "), "’", "'");
    std::u32string letters = platform::utf8::codePoints(text::lowercased(word));
    const auto isPunctuationOrSpace = [](char32_t c) {
        return platform::codepoints::isWhiteSpace(c) || platform::codepoints::isPunctuation(c);
    };
    letters.erase(std::find_if_not(letters.rbegin(), letters.rend(), isPunctuationOrSpace).base(),
                  letters.end());
    letters.erase(letters.begin(), std::find_if_not(letters.begin(), letters.end(), isPunctuationOrSpace));
    return platform::utf8::fromCodePoints(letters);
}

struct Word {
    std::string spelling;   ///< from `spellingOf`
    int frame;              ///< frame in which the word begins
    std::size_t firstToken; ///< index of its first token
    std::size_t endToken;   ///< index after its last token
};

/// Whether there is a timestamp and a piece for each token.
bool haveSameLength(const TokenLists& lists) {
    return lists.timestamps.size() == lists.tokens.size() && lists.pieces.size() == lists.tokens.size();
}

/// Returns the word that starts at `firstToken`. Ignores the tokens from `count` on.
Word wordAt(const TokenLists& lists, std::size_t firstToken, std::size_t count) {
    const std::size_t end = std::min(endOfWord(lists.pieces, firstToken + 1), count);
    return {spellingOf(lists.pieces, firstToken, end), lists.timestamps[firstToken], firstToken, end};
}

/// Returns the words among the first `count` tokens.
std::vector<Word> wordsOf(const TokenLists& lists, std::size_t count) {
    count = std::min({count, lists.pieces.size(), lists.timestamps.size()});
    std::vector<Word> words;
    for (std::size_t i = 0; i < count;) {
        if (!startsWord(lists.pieces, i)) {
            ++i;
            continue;
        }
        words.push_back(wordAt(lists, i, count));
        i = words.back().endToken;
    }
    return words;
}

/// Returns how many frames lie between the starts of two words.
int framesBetween(const Word& a, const Word& b) { return std::abs(a.frame - b.frame); }

/// Whether two windows have heard and recognised the same word.
bool isSameWord(const Word& a, const Word& b) {
    return a.spelling == b.spelling && framesBetween(a, b) <= frameTolerance;
}

/// Whether two words are probably the same one, recognised differently: one begins with the other, or at most
/// half of the letters differ.
bool spellingsAgree(std::string_view a, std::string_view b) {
    if (a.empty() || b.empty()) return false;
    const std::size_t aLength = text::characterCount(a), bLength = text::characterCount(b);
    if (std::min(aLength, bLength) > 1 && (a.starts_with(b) || b.starts_with(a))) return true;
    return 2 * StringUtils::levenshteinDistance(a, b) <= int(std::max(aLength, bLength));
}

/// Returns how many frames lie between `frame` and the nearest token with this id.
int distanceToNearest(const TokenLists& lists, int token, int frame) {
    int nearest = std::numeric_limits<int>::max();
    for (std::size_t i = 0; i < std::min(lists.tokens.size(), lists.timestamps.size()); ++i)
        if (lists.tokens[i] == token) nearest = std::min(nearest, std::abs(lists.timestamps[i] - frame));
    return nearest;
}

/// Joins the new tokens to the old ones. The seam is where the last old word starts, because the end of the
/// old window may have cut that word. The old words before the seam are called the earlier words. The new
/// window's tokens from before the seam aren't among the new tokens, but in a list of their own.
class Seam {
public:
    Seam(const TokenLists& oldTokens, std::size_t trailingWordStart, const TokenLists& newTokens,
         const TokenLists& newBeforeSeam)
        : old_(oldTokens),
          new_(newTokens),
          newBeforeSeam_(newBeforeSeam),
          fragmentEnd_(endOfWord(newTokens.pieces, 0)),
          newWords_(wordsOf(newTokens, newTokens.pieces.size())),
          oldWords_(wordsOf(oldTokens, trailingWordStart)) {
        const std::size_t end = oldTokens.pieces.size();
        oldWords_.push_back({spellingOf(oldTokens.pieces, trailingWordStart, end),
                             oldTokens.timestamps[trailingWordStart], trailingWordStart, end});
    }

    /// The first `stableTokenFloor` old tokens are final: they always stay, and so does the very first one.
    DropCounts reconcile(int stableTokenFloor) const {
        const std::size_t oldCount = old_.tokens.size();
        const bool reachesFurther =
            *std::ranges::max_element(new_.timestamps) > old_.timestamps.back() + jitterFrames;
        // A new window may begin with the rest of a word, which is only needed to complete the last old word.
        const std::size_t firstNeeded = completesLastOldWord() ? 0 : fragmentEnd_;

        // First, decide which old words the new window replaces. Earlier words are replaced only if the new
        // tokens reach further than the old ones.
        const std::size_t firstReplaceable =
            reachesFurther ? std::size_t(std::max(stableTokenFloor, 1)) : oldCount; // none
        auto [position, replacedWord] = findFirstDifference(firstNeeded, firstReplaceable);
        const Word* const nextWord = nextNewWord(position);
        if (!replacedWord && nextWord && replacesLastOldWord(*nextWord, reachesFurther))
            replacedWord = &lastOldWord();
        const std::size_t keptCount = replacedWord ? replacedWord->firstToken : oldCount;

        // Then skip new tokens that only repeat the old ones that stay.
        if (!replacedWord && nextWord && repeatsLastOldWord(*nextWord)) {
            position = nextWord->endToken;
            if (endsWithPunctuation()) position = skipPunctuation(position);
        }
        position = skipRepeatedTokens(position, keptCount);
        // Any other new tokens up to the start of the last old word are probably misheard, because the new
        // window's start has cut a word in two. Skip them, unless the new tokens reach further than the old.
        if (!replacedWord && !reachesFurther)
            while (position < new_.pieces.size() &&
                   (new_.timestamps[position] <= lastOldWord().frame ||
                    (isPunctuation(new_.pieces[position]) && endsWithPunctuation())))
                ++position;
        return {.fromOld = int(oldCount - keptCount), .fromNew = int(position)};
    }

private:
    const Word& lastOldWord() const { return oldWords_.back(); }
    std::span<const Word> earlierWords() const { return std::span(oldWords_).first(oldWords_.size() - 1); }
    bool endsWithPunctuation() const { return isPunctuation(old_.pieces.back()); }

    /// Whether the last old word is only a "▁" so far, because the old window ended before its letters.
    bool isLastOldWordOnlyBegun() const {
        return std::ranges::all_of(
            std::span(old_.pieces).subspan(lastOldWord().firstToken), [](std::string_view piece) {
                return text::trimmed(stripWordBoundaryPrefix(piece), text::Space::blanks).empty();
            });
    }
    /// Whether the last old word is only a "▁", and the new window begins with its letters.
    bool completesLastOldWord() const {
        return isLastOldWordOnlyBegun() && fragmentEnd_ > 0 &&
               new_.timestamps.front() + jitterFrames >= lastOldWord().frame;
    }

    /// Returns the first new word that starts at the token `position` or later, or null.
    const Word* nextNewWord(std::size_t position) const {
        const auto next =
            std::ranges::find_if(newWords_, [&](const Word& word) { return word.firstToken >= position; });
        return next == newWords_.end() ? nullptr : &*next;
    }

    /// Skips punctuation that was heard no later than `lastFrame`.
    std::size_t skipPunctuation(std::size_t position, int lastFrame = std::numeric_limits<int>::max()) const {
        while (position < new_.pieces.size() && isPunctuation(new_.pieces[position]) &&
               !startsWord(new_.pieces, position) && new_.timestamps[position] <= lastFrame)
            ++position;
        return position;
    }

    struct Difference {
        std::size_t position;               ///< index of the first new token that isn't in the earlier words
        const Word* replacedWord = nullptr; ///< the old word that the new one there replaces, if any
    };
    /// Compares the new words, from the token `position` on, with the earlier words: all old words but the
    /// last. Earlier words before the old token `firstReplaceable` stay, even if the new window has
    /// recognised them differently.
    Difference findFirstDifference(std::size_t position, std::size_t firstReplaceable) const {
        const Word* lastRepeated = nullptr;
        for (;;) {
            position = skipPunctuation(position, lastOldWord().frame);
            const Word* const word = nextNewWord(position);
            if (!word || word->firstToken != position || word->spelling.empty() ||
                word->frame > lastOldWord().frame + jitterFrames)
                return {position};
            if (const Word* const repeated = repeatedEarlierWord(*word)) {
                if (!lastRepeated || repeated->firstToken > lastRepeated->firstToken) lastRepeated = repeated;
            } else {
                // `word` may be the last old word with more or fewer letters; see `replacesLastOldWord`.
                const std::string& last = lastOldWord().spelling;
                if (!last.empty() && (word->spelling.starts_with(last) || last.starts_with(word->spelling)))
                    return {position};
                const Word* const oldWord = counterpart(*word);
                // Both windows must have the words in the same order.
                if (!oldWord || (lastRepeated && oldWord->firstToken <= lastRepeated->firstToken))
                    return {position};
                if (oldWord->firstToken >= firstReplaceable) return {position, oldWord};
            }
            position = word->endToken;
        }
    }

    /// Returns the earlier word that a new word repeats. Returns null if there is none, or if the new word
    /// rather repeats the last old word.
    const Word* repeatedEarlierWord(const Word& word) const {
        const auto words = earlierWords();
        const auto same = std::find_if(words.rbegin(), words.rend(),
                                       [&](const Word& earlier) { return isSameWord(earlier, word); });
        if (same == words.rend()) return nullptr;
        // After "eleven five eleven", a new "eleven" may repeat the last old word instead of the first.
        const bool repeatsLastOldWord = word.spelling == lastOldWord().spelling &&
                                        framesBetween(word, lastOldWord()) < framesBetween(word, *same);
        return repeatsLastOldWord ? nullptr : &*same;
    }

    /// Returns the old word that is probably the new `word`, but was recognised differently. That is the old
    /// word at the same place in the sentence, if both begin at nearly the same time. Otherwise, it is the
    /// nearest earlier word, if the spelling is similar. Returns null if neither fits.
    const Word* counterpart(const Word& word) const {
        constexpr int minFramesBetweenWords = 2; // two words can't begin within 0.16 s
        const Word* const samePlace = wordAtSamePlace(word);
        if (samePlace && framesBetween(*samePlace, word) <= minFramesBetweenWords) return samePlace;
        const Word* nearest = nullptr;
        for (const Word& earlier : earlierWords())
            if (!nearest || framesBetween(earlier, word) <= framesBetween(*nearest, word)) nearest = &earlier;
        // If the last old word is as near, `word` rather corresponds to that one.
        const bool fits = nearest && framesBetween(*nearest, word) <= jitterFrames &&
                          framesBetween(*nearest, word) < framesBetween(lastOldWord(), word) &&
                          spellingsAgree(word.spelling, nearest->spelling);
        return fits ? nearest : nullptr;
    }

    /// Returns the old word at the same place in the sentence as a new word, or null. For "too" in "one too
    /// three", it is "two" in "one two three": both are the word before "three", which both windows have.
    const Word* wordAtSamePlace(const Word& word) const {
        std::ptrdiff_t wordsBetween = 0; // between `word` and the next word that both windows have
        for (const Word& next : newWords_) {
            if (next.firstToken < word.endToken || next.frame > lastOldWord().frame + frameTolerance)
                continue;
            const auto same = std::find_if(oldWords_.rbegin(), oldWords_.rend(),
                                           [&](const Word& old) { return isSameWord(old, next); });
            if (same == oldWords_.rend()) {
                ++wordsBetween;
                continue;
            }
            const std::ptrdiff_t commonIndex = oldWords_.rend() - same - 1;
            const std::ptrdiff_t index = commonIndex - 1 - wordsBetween;
            return index >= 0 ? &oldWords_[std::size_t(index)] : nullptr;
        }
        return nullptr;
    }

    /// Whether the new window's next word replaces the last old word. `reachesFurther` tells whether the new
    /// tokens go on after the old ones.
    bool replacesLastOldWord(const Word& word, bool reachesFurther) const {
        if (word.spelling.empty()) return false;
        if (isLastOldWordOnlyBegun()) return !completesLastOldWord();
        const bool isLater = word.frame > old_.timestamps.back() + jitterFrames;
        const bool isOnlyPunctuation = lastOldWord().spelling.empty();
        if (isOnlyPunctuation || word.spelling == lastOldWord().spelling || isLater) return false;
        if (word.spelling.starts_with(lastOldWord().spelling)) return true;
        // The windows disagree about the word. If the new tokens begin there with a fragment, the rest of a
        // word, the new window hasn't heard the start of that word.
        if (fragmentEnd_ > 0 && new_.timestamps.front() >= lastOldWord().frame) return false;
        // If the new window reaches further, it has heard what follows the word, and is probably right. If
        // not, the old window may have cut the word's end, unless punctuation follows the word. The new
        // window may have cut the word's start, unless that window also has tokens from before the word.
        const bool oldMayHaveCutEnd = !endsWithPunctuation(),
                   newMayHaveCutStart = newBeforeSeam_.tokens.empty();
        return reachesFurther || (oldMayHaveCutEnd && !newMayHaveCutStart);
    }

    /// Whether the new window's next word is the last old word, heard again.
    bool repeatsLastOldWord(const Word& word) const {
        if (!isSameWord(word, lastOldWord())) return false;
        if (!haveSameLength(newBeforeSeam_)) return true; // no times to compare
        // The new window may have heard the same word before the seam, at least as near to the last old word.
        // Then `word` was said after the last old word.
        const int distance = framesBetween(word, lastOldWord());
        return std::ranges::none_of(
            wordsOf(newBeforeSeam_, newBeforeSeam_.pieces.size()), [&](const Word& earlier) {
                return earlier.spelling == word.spelling && framesBetween(earlier, lastOldWord()) <= distance;
            });
    }

    /// Skips tokens of the new window, from `position` on, that only repeat the first `keptCount` old ones,
    /// and punctuation before the seam. Returns the position of the first token that isn't skipped.
    std::size_t skipRepeatedTokens(std::size_t position, std::size_t keptCount) const {
        const int lastKeptFrame = keptCount > 0 ? old_.timestamps[keptCount - 1] : -1;
        for (;;) {
            position = skipPunctuation(position, lastOldWord().frame);
            if (position == new_.pieces.size() || new_.timestamps[position] > lastKeptFrame + jitterFrames)
                return position;
            // A word is skipped only as a whole.
            const std::size_t end =
                startsWord(new_.pieces, position) ? endOfWord(new_.pieces, position + 1) : position + 1;
            for (std::size_t i = position; i < end; ++i)
                if (!isRepeated(i, keptCount)) return position;
            position = end;
        }
    }

    /// Whether a new token repeats one of the first `keptCount` old ones. If the new window has heard the
    /// token several times, only the one nearest to the old token repeats it.
    bool isRepeated(std::size_t index, std::size_t keptCount) const {
        const int token = new_.tokens[index];
        for (std::size_t i = 0; i < keptCount; ++i) {
            const int frame = old_.timestamps[i], shift = std::abs(new_.timestamps[index] - frame);
            if (old_.tokens[i] == token && shift <= frameTolerance &&
                shift <= distanceToNearest(new_, token, frame) &&
                shift <= distanceToNearest(newBeforeSeam_, token, frame))
                return true;
        }
        return false;
    }

    const TokenLists &old_, &new_;
    const TokenLists& newBeforeSeam_; ///< the new window's tokens from before the seam; not in `new_`
    const std::size_t fragmentEnd_;   ///< the new tokens before it are the rest of a word that began earlier
    const std::vector<Word> newWords_;
    std::vector<Word> oldWords_;
};

/// Japanese text has no marks between words.
bool marksWords(std::optional<AsrModelVersion> modelVersion) {
    return modelVersion != AsrModelVersion::tdtJa;
}

} // namespace

Pieces piecesOf(std::span<const int> tokens, const TokenPieces& vocabulary) {
    Pieces pieces;
    for (const int token : tokens) {
        const auto piece = vocabulary.find(token);
        pieces.push_back(piece == vocabulary.end() ? std::string_view() : piece->second);
    }
    return pieces;
}

std::optional<int> trailingWordStartIndex(const Pieces& pieces) {
    for (int i = int(pieces.size()) - 1; i > 0; --i) // windows are joined after at least one token
        if (isWordBoundary(pieces[std::size_t(i)])) return i;
    return std::nullopt;
}

int stableTokenCount(const Pieces& pieces, std::span<const int> timestamps,
                     std::optional<AsrModelVersion> modelVersion) {
    // Later windows may still change the last word or, in Japanese text, the last second.
    if (marksWords(modelVersion)) return trailingWordStartIndex(pieces).value_or(0);
    if (timestamps.empty() || timestamps.size() != pieces.size()) return 0;
    const int firstUnstableFrame = *std::ranges::max_element(timestamps) - unstableFrames;
    const auto firstUnstable =
        std::ranges::find_if(timestamps, [&](int frame) { return frame >= firstUnstableFrame; });
    return int(firstUnstable - timestamps.begin());
}

bool opensMidWord(const Pieces& pieces, std::optional<AsrModelVersion> modelVersion) {
    if (!marksWords(modelVersion)) return false;
    for (const std::string_view piece : pieces)
        if (!piece.empty() && piece != ASRConstants::sentencePieceUnknownToken) return !isWordBoundary(piece);
    return false;
}

/// The first `stableTokenFloor` old tokens always stay.
DropCounts reconcileFinalWindowSeam(const TokenLists& oldTokens, int trailingWordStart,
                                    const TokenLists& newTokens, const TokenLists& newBeforeSeam,
                                    int stableTokenFloor) {
    if (trailingWordStart < 1 || trailingWordStart >= int(oldTokens.tokens.size()) ||
        !haveSameLength(oldTokens) || !haveSameLength(newTokens) || newTokens.tokens.empty())
        return {};
    return Seam(oldTokens, std::size_t(trailingWordStart), newTokens, newBeforeSeam)
        .reconcile(stableTokenFloor);
}

} // namespace vantor::WindowSeam
