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

/// Punctuation that can occur within a word: don't, twenty-one.
bool isInnerPunctuation(std::string_view punctuationMark) {
    return punctuationMark == "'" || punctuationMark == "’" || punctuationMark == "-";
}

/// Whether the piece at `index` continues a word and isn't only punctuation. False beyond the end.
bool isInnerPiece(const Pieces& pieces, std::size_t index) {
    return index < pieces.size() && !isWordBoundary(pieces[index]) && !isPunctuation(pieces[index]);
}

bool startsWord(const Pieces& pieces, std::size_t index) {
    const std::string_view piece = pieces[index];
    if (!isWordBoundary(piece)) return false;
    if (!isPunctuation(piece)) return true;
    const std::string punctuationMark = text::replacing(piece, sentencePieceWordBoundary, "");
    return isInnerPunctuation(text::trimmed(punctuationMark, text::Space::blanks)) &&
           isInnerPiece(pieces, index + 1);
}

/// Returns the index after the last piece of a word. `index` is that of the word's second piece.
std::size_t endOfWord(const Pieces& pieces, std::size_t index) {
    while (isInnerPiece(pieces, index) ||
           (index < pieces.size() && isInnerPunctuation(pieces[index]) && isInnerPiece(pieces, index + 1)))
        ++index;
    return index;
}

/// Returns a word in a form for comparison: in lower case, without surrounding punctuation.
std::string coreOf(const Pieces& pieces, std::size_t first, std::size_t end) {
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
    std::string core; ///< the word in the form for comparison, from `coreOf`
    int frame;
    int start; ///< index of its first token
};

std::vector<Word> wordsOf(const TokenLists& lists, std::size_t count) {
    count = std::min({count, lists.pieces.size(), lists.timestamps.size()});
    std::vector<Word> words;
    for (std::size_t i = 0; i < count;) {
        if (!startsWord(lists.pieces, i)) {
            ++i;
            continue;
        }
        const std::size_t end = std::min(endOfWord(lists.pieces, i + 1), count);
        words.push_back({coreOf(lists.pieces, i, end), lists.timestamps[i], int(i)});
        i = end;
    }
    return words;
}

bool areNear(int a, int b, int frames) { return std::abs(a - b) <= frames; }

/// Whether two words are probably the same one, recognised differently: one begins with the other, or at most
/// half of the letters differ.
bool spellingsAgree(std::string_view a, std::string_view b) {
    if (a.empty() || b.empty()) return false;
    const std::size_t aLength = text::characterCount(a), bLength = text::characterCount(b);
    if (std::min(aLength, bLength) > 1 && (a.starts_with(b) || b.starts_with(a))) return true;
    return 2 * StringUtils::levenshteinDistance(a, b) <= int(std::max(aLength, bLength));
}

/// Compares the words of two windows to find a previous word that the new window has recognised differently.
class SeamScan {
public:
    SeamScan(const TokenLists& previous, int trailingWordStart, const TokenLists& current)
        : current_(current),
          seamFrame_(previous.timestamps[std::size_t(trailingWordStart)]),
          previousWords_(wordsOf(previous, std::size_t(trailingWordStart))),
          currentWords_(wordsOf(current, current.pieces.size())),
          trailingCore_(coreOf(previous.pieces, std::size_t(trailingWordStart), previous.pieces.size())) {}

    const std::string& trailingCore() const { return trailingCore_; }

    /// Returns the index from which the new tokens replace the previous ones, or 0 if they replace none.
    /// Moves `position` past new tokens that repeat previous ones. `mayCut` tells whether an index is
    /// allowed.
    template<class MayCut>
    int run(std::size_t& position, const MayCut& mayCut) const {
        const Pieces& pieces = current_.pieces;
        int matchedStart = -1;
        while (position < pieces.size()) {
            const int frame = current_.timestamps[position];
            if (!startsWord(pieces, position)) {
                if (!isPunctuation(pieces[position]) || frame > seamFrame_) return 0;
                ++position;
                continue;
            }
            const std::size_t end = endOfWord(pieces, position + 1);
            const std::string word = coreOf(pieces, position, end);
            // Only words before the seam are compared here.
            if (frame > seamFrame_ + jitterFrames || word.empty()) return 0;
            const auto same =
                std::find_if(previousWords_.rbegin(), previousWords_.rend(), [&](const Word& p) {
                    return p.core == word && areNear(p.frame, frame, frameTolerance);
                });
            // In "eleven five eleven", two previous words are equal to the new "eleven". The nearer one is
            // meant.
            const bool isTrailing = same != previousWords_.rend() && word == trailingCore_ &&
                                    std::abs(seamFrame_ - frame) < std::abs(same->frame - frame);
            if (same != previousWords_.rend() && !isTrailing) {
                matchedStart = std::max(matchedStart, same->start);
            } else {
                // This is the last previous word, perhaps with more or fewer letters.
                // `reconcileFinalWindowSeam` compares it.
                if (!trailingCore_.empty() &&
                    (word.starts_with(trailingCore_) || trailingCore_.starts_with(word)))
                    return 0;
                const Word* replaced = counterpart(word, frame, end);
                if (!replaced || matchedStart >= replaced->start) return 0;
                if (mayCut(replaced->start)) return replaced->start;
            }
            position = end;
        }
        return 0;
    }

private:
    /// Returns the previous word that the new one replaces. A later word that both windows have shows its
    /// place. Without one, the nearest previous word is taken, if its time and spelling fit.
    const Word* counterpart(const std::string& word, int frame, std::size_t end) const {
        if (const auto index = anchoredIndex(end); index && *index >= 0) {
            const Word& anchored = previousWords_[std::size_t(*index)];
            // The two words must also begin at nearly the same time, within 2 frames.
            if (areNear(anchored.frame, frame, 2)) return &anchored;
        }
        const Word* nearest = nullptr;
        for (const Word& candidate : previousWords_)
            if (!nearest || std::abs(candidate.frame - frame) <= std::abs(nearest->frame - frame))
                nearest = &candidate;
        if (!nearest) return nullptr;
        const int distance = std::abs(nearest->frame - frame);
        const bool fits = distance <= jitterFrames && distance < std::abs(seamFrame_ - frame) &&
                          spellingsAgree(word, nearest->core);
        return fits ? nearest : nullptr;
    }

    /// Finds the next word that both windows have, and counts back from it. Returns the index of the previous
    /// word that is as far before it as the new word is. Negative if that is before the first one. Empty if
    /// there is no common word.
    std::optional<int> anchoredIndex(std::size_t end) const {
        int later = 0;
        for (const Word& word : currentWords_) {
            if (word.start < int(end) || word.frame > seamFrame_ + frameTolerance) continue;
            const auto isSame = [&](const std::string& core, int frame) {
                return core == word.core && areNear(frame, word.frame, frameTolerance);
            };
            int candidate = int(previousWords_.size());
            if (!isSame(trailingCore_, seamFrame_)) {
                do --candidate;
                while (candidate >= 0 && !isSame(previousWords_[std::size_t(candidate)].core,
                                                 previousWords_[std::size_t(candidate)].frame));
            }
            if (candidate >= 0) return candidate - 1 - later;
            ++later;
        }
        return std::nullopt;
    }

    const TokenLists& current_;
    const int seamFrame_;
    const std::vector<Word> previousWords_, currentWords_;
    const std::string trailingCore_;
};

/// Returns the first position, from `position` on, with something new. Skips tokens of `current` that only
/// repeat the first `kept` previous ones, and punctuation before the seam.
std::size_t skipKeptTokens(const TokenLists& previous, std::size_t kept, const TokenLists& current,
                           const TokenLists& suppressed, int seamFrame, std::size_t position) {
    const Pieces& pieces = current.pieces;
    const int lastKeptFrame = kept > 0 ? previous.timestamps[kept - 1] : -1;
    const auto hasNearer = [](const TokenLists& lists, int token, int frame, int distance) {
        for (std::size_t i = 0; i < std::min(lists.tokens.size(), lists.timestamps.size()); ++i)
            if (lists.tokens[i] == token && std::abs(lists.timestamps[i] - frame) < distance) return true;
        return false;
    };
    const auto isKept = [&](std::size_t index) {
        const int token = current.tokens[index];
        for (std::size_t i = 0; i < kept; ++i) {
            const int frame = previous.timestamps[i], distance = std::abs(frame - current.timestamps[index]);
            if (previous.tokens[i] == token && distance <= frameTolerance &&
                !hasNearer(current, token, frame, distance) && !hasNearer(suppressed, token, frame, distance))
                return true;
        }
        return false;
    };
    while (position < pieces.size()) {
        const int frame = current.timestamps[position];
        const bool isWord = startsWord(pieces, position);
        std::size_t end = position + 1;
        if (isWord || !isPunctuation(pieces[position]) || frame > seamFrame) {
            if (frame > lastKeptFrame + jitterFrames) break;
            if (isWord) end = endOfWord(pieces, end);
            std::size_t known = position;
            while (known < end && isKept(known)) ++known;
            if (known < end) break;
        }
        position = end;
    }
    return position;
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
    for (std::size_t i = pieces.size(); i-- > 1;)
        if (isWordBoundary(pieces[i])) return int(i);
    return std::nullopt;
}

int stableTokenCount(const Pieces& pieces, std::span<const int> timestamps,
                     std::optional<AsrModelVersion> modelVersion) {
    if (modelVersion != AsrModelVersion::tdtJa) return trailingWordStartIndex(pieces).value_or(0);
    if (timestamps.empty() || timestamps.size() != pieces.size()) return 0;
    const int first = *std::ranges::max_element(timestamps) - stabilityFrames;
    return int(std::ranges::find_if(timestamps, [&](int frame) { return frame >= first; }) -
               timestamps.begin());
}

bool opensMidWord(const Pieces& pieces, std::optional<AsrModelVersion> modelVersion) {
    if (modelVersion == AsrModelVersion::tdtJa) return false;
    for (const std::string_view piece : pieces)
        if (!piece.empty() && piece != ASRConstants::sentencePieceUnknownToken) return !isWordBoundary(piece);
    return false;
}

Dropped reconcileFinalWindowSeam(const TokenLists& previous, int trailingWordStart, const TokenLists& current,
                                 const TokenLists& suppressed, int stableTokenFloor) {
    const auto isAligned = [](const TokenLists& lists) {
        return lists.timestamps.size() == lists.tokens.size() && lists.pieces.size() == lists.tokens.size();
    };
    const int previousCount = int(previous.tokens.size());
    if (trailingWordStart < 1 || trailingWordStart >= previousCount || !isAligned(previous) ||
        !isAligned(current) || current.tokens.empty())
        return {};
    const Pieces& pieces = current.pieces;
    const auto frameOf = [&](std::size_t index) { return current.timestamps[index]; };
    const int seamFrame = previous.timestamps[std::size_t(trailingWordStart)],
              lastFrame = previous.timestamps.back();
    const bool reachesFurther = lastFrame + jitterFrames < *std::ranges::max_element(current.timestamps);

    // First, decide which previous tokens the new window replaces. Then skip new tokens that repeat the
    // others.
    const SeamScan scan(previous, trailingWordStart, current);
    const std::size_t fragment = endOfWord(pieces, 0); // the rest of a word that began before the window
    // If the window's end has cut off the last word, only its "▁" may be left.
    const bool isTrailingWordEmpty = std::all_of(
        previous.pieces.begin() + trailingWordStart, previous.pieces.end(), [](std::string_view piece) {
            return text::trimmed(stripWordBoundaryPrefix(piece), text::Space::blanks).empty();
        });
    const bool continuesLastWord =
        isTrailingWordEmpty && fragment > 0 && frameOf(0) + jitterFrames >= seamFrame;
    std::size_t position = continuesLastWord ? 0 : fragment;
    const int cut = scan.run(
        position, [&](int start) { return start > 0 && start >= stableTokenFloor && reachesFurther; });

    std::size_t next = position; // where a word starts
    while (next < pieces.size() && !startsWord(pieces, next)) ++next;
    const bool hasNext = next < pieces.size();
    const std::size_t nextEnd = hasNext ? endOfWord(pieces, next + 1) : next;
    const std::string nextCore = coreOf(pieces, next, nextEnd), &trailingCore = scan.trailingCore();
    // Without punctuation after it, the last word may have been cut off by its window's end. A new window
    // that begins at that point has only part of it, too.
    const bool isNewWindowBetter =
        reachesFurther || (!isPunctuation(previous.pieces.back()) && !suppressed.tokens.empty());
    // The next new word replaces the last previous one if it is a longer form of it, or if the new window is
    // better.
    const bool isReplaced =
        hasNext && !nextCore.empty() &&
        (isTrailingWordEmpty ? !continuesLastWord
                             : !trailingCore.empty() && nextCore != trailingCore &&
                                   frameOf(next) <= lastFrame + jitterFrames &&
                                   (nextCore.starts_with(trailingCore) ||
                                    (isNewWindowBetter && (fragment == 0 || frameOf(0) < seamFrame))));

    Dropped dropped;
    if (cut > 0)
        dropped.previous = previousCount - cut;
    else if (isReplaced)
        dropped.previous = previousCount - trailingWordStart;

    // If a word is said several times in a row, each new one matches the nearest previous one.
    const auto isLastWordSuppressed = [&] {
        const int distance = std::abs(frameOf(next) - seamFrame);
        return suppressed.pieces.size() == suppressed.timestamps.size() &&
               std::ranges::any_of(wordsOf(suppressed, suppressed.pieces.size()), [&](const Word& word) {
                   return word.core == trailingCore && areNear(word.frame, seamFrame, frameTolerance) &&
                          std::abs(word.frame - seamFrame) <= distance;
               });
    };
    if (dropped.previous == 0 && hasNext && nextCore == trailingCore &&
        areNear(frameOf(next), seamFrame, frameTolerance) && !isLastWordSuppressed()) {
        position = nextEnd;
        if (isPunctuation(previous.pieces.back()))
            while (position < pieces.size() && isPunctuation(pieces[position]) &&
                   !startsWord(pieces, position))
                ++position;
    }

    position = skipKeptTokens(previous, std::size_t(previousCount - dropped.previous), current, suppressed,
                              seamFrame, position);
    // If the new window reaches no further, its tokens before the last word are wrong: its start cut a word
    // in two.
    if (!reachesFurther && dropped.previous == 0)
        while (position < pieces.size() &&
               (frameOf(position) <= seamFrame ||
                (isPunctuation(pieces[position]) && isPunctuation(previous.pieces.back()))))
            ++position;
    dropped.current = int(position);
    return dropped;
}

} // namespace vantor::WindowSeam
