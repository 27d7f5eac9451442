#include "VantorAudio/Recognition/TokenMerge.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/SequenceMatcher.h"
#include "VantorAudio/Recognition/WordBoundary.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <string>

namespace vantor::TokenMerge {

namespace {

constexpr double frameSeconds = ASRConstants::secondsPerEncoderFrame;

double startOf(const RecognizedToken& token) { return token.timestamp * frameSeconds; }
double endOf(const RecognizedToken& token) { return startOf(token) + frameSeconds; }

std::string_view pieceOf(const RecognizedToken& token, const TokenPieces& vocabulary) {
    const auto piece = vocabulary.find(token.token);
    return piece == vocabulary.end() ? std::string_view() : piece->second;
}

template<class List>
const auto& at(const List& list, int index) {
    return list[std::size_t(index)];
}

/// Whether two tokens differ at most in upper and lower case.
bool isSameToken(int a, int b, const Rules& rules) {
    if (a == b) return true;
    // `caseVariantIds` maps tokens that differ only in case to the same one.
    const auto canonicalA = rules.caseVariantIds.find(a), canonicalB = rules.caseVariantIds.find(b);
    const auto none = rules.caseVariantIds.end();
    return canonicalA != none && canonicalB != none && canonicalA->second == canonicalB->second;
}

/// Joins the tokens of two windows that overlap in time: the earlier and the later one.
class Seam {
public:
    Seam(const RecognizedTokens& earlier, const RecognizedTokens& later, const Rules& rules,
         const std::optional<SeamWindows>& windows)
        : earlier_(earlier), later_(later), rules_(rules), windows_(windows) {
        const double earlierEnd = endOf(earlier.back()), laterStart = startOf(later.front());
        for (int i = 0; i < int(earlier.size()); ++i)
            if (endOf(at(earlier, i)) > laterStart - rules.overlapSeconds) earlierIndices_.push_back(i);
        for (int i = 0; i < int(later.size()); ++i)
            if (startOf(at(later, i)) < earlierEnd + rules.overlapSeconds) laterIndices_.push_back(i);
    }

    RecognizedTokens merged() const {
        const auto matcher = [this](int i, int j) { return isSame(at(earlier_, i), at(later_, j)); };
        std::vector<Match> matches;
        const auto add = [&](const SequenceMatch& run) {
            for (int k = 0; k < run.length; ++k)
                matches.push_back({at(earlierIndices_, run.leftStartIndex + k),
                                   at(laterIndices_, run.rightStartIndex + k)});
        };
        const auto longest = SequenceMatcher::findLongestRun(earlierIndices_, laterIndices_, /*minLength=*/1,
                                                             SequenceMatcher::TieBreak::earliest, matcher);
        // A single run of common tokens is trusted if it covers half of the overlap. Otherwise, the windows
        // differ in several places, and all tokens that they have in the same order are used.
        const int halfOverlap = int(earlierIndices_.size()) / 2;
        if (longest && longest->length >= halfOverlap)
            add(*longest);
        else
            std::ranges::for_each(
                SequenceMatcher::findLongestCommonSubsequence(earlierIndices_, laterIndices_, matcher), add);
        return matches.empty() ? mergedByMidpoint() : mergedAt(matches);
    }

private:
    /// The indices of a common token in both lists.
    struct Match {
        int earlier, later;
    };

    /// Whether a token of the earlier window is the same as one of the later window: the text is the same,
    /// and the times differ by less than half of the overlap.
    bool isSame(const RecognizedToken& a, const RecognizedToken& b) const {
        return std::abs(startOf(a) - startOf(b)) < rules_.overlapSeconds * 0.5 &&
               isSameToken(a.token, b.token, rules_);
    }

    bool canCutBefore(const RecognizedToken& token) const {
        return !rules_.spliceSafeTokenIds || rules_.spliceSafeTokenIds->contains(token.token);
    }
    /// Goes forwards to a token before which the text can be cut. Returns its index, which may be `index`
    /// itself, or the list's length if there is no such token.
    int nextCut(const RecognizedTokens& tokens, int index) const {
        while (index < int(tokens.size()) && !canCutBefore(at(tokens, index))) ++index;
        return index;
    }
    /// Like `nextCut`, but goes backwards. Returns -1 if there is no such token.
    int previousCut(const RecognizedTokens& tokens, int index) const {
        while (index >= 0 && !canCutBefore(at(tokens, index))) --index;
        return index;
    }
    /// Skips the rest of a word in the later window, and returns the index of the next word. If there is
    /// none, returns `index`, because the rest of a word is better than nothing.
    int afterRestOfWord(int index) const {
        const int cut = nextCut(later_, index);
        return cut < int(later_.size()) ? cut : index;
    }

    /// Cuts both windows in the middle of the overlap. Used if they have no common tokens.
    RecognizedTokens mergedByMidpoint() const {
        const double middle = (endOf(earlier_.back()) + startOf(later_.front())) / 2;
        const auto firstAfterMiddle = [&](const RecognizedTokens& tokens) {
            return int(std::ranges::find_if(
                           tokens, [&](const RecognizedToken& token) { return startOf(token) >= middle; }) -
                       tokens.begin());
        };
        int earlierCut = firstAfterMiddle(earlier_);
        if (earlierCut > 0) earlierCut = nextCut(earlier_, earlierCut); // completes a word in the middle
        const int laterCut = afterRestOfWord(firstAfterMiddle(later_));
        RecognizedTokens result(earlier_.begin(), earlier_.begin() + earlierCut);
        result.insert(result.end(), later_.begin() + laterCut, later_.end());
        return result;
    }

    /// Joins the windows at their common tokens.
    RecognizedTokens mergedAt(const std::vector<Match>& matches) const {
        RecognizedTokens result(earlier_.begin(), earlier_.begin() + matches.front().earlier);
        for (std::size_t k = 0; k < matches.size(); ++k) {
            result.push_back(commonToken(matches[k]));
            if (k + 1 < matches.size()) appendBetween(result, matches[k], matches[k + 1]);
        }
        appendTail(result, matches.back());
        return result;
    }

    /// Returns a common token, usually with the time from the later window. But at that window's start, a
    /// word may be cut off. There, the time from the earlier window stays if the token is at least as far
    /// from the earlier window's end as from the later window's start.
    RecognizedToken commonToken(const Match& match) const {
        const RecognizedToken &earlier = at(earlier_, match.earlier), &later = at(later_, match.later);
        if (!windows_) return earlier;
        constexpr int unreliableFrames = 5; // at the start of a window: 0.4 s
        const int framesBefore = later.timestamp - windows_->right.decodeStart; // in the later window
        const int framesAfter = windows_->left.end - earlier.timestamp;         // in the earlier window
        if (framesBefore <= unreliableFrames && framesAfter >= framesBefore) return earlier;
        RecognizedToken token = earlier;
        token.timestamp = later.timestamp;
        token.duration = later.duration;
        return token;
    }

    using Tokens = std::span<const RecognizedToken>;

    /// Appends the tokens between two common ones. There, the windows differ, so one of them is chosen.
    void appendBetween(RecognizedTokens& result, const Match& from, const Match& to) const {
        // The tokens of each window from one common token to the next, including these two.
        const Tokens earlier(&at(earlier_, from.earlier), &at(earlier_, to.earlier) + 1),
            later(&at(later_, from.later), &at(later_, to.later) + 1);
        const int start = commonToken(from).timestamp, end = commonToken(to).timestamp;
        const bool usesLater = isLaterBetter(earlier, later, (start + end) / 2);
        const Tokens chosen = usesLater ? later : earlier;
        // If the first common token has got its time from the later window, shift the tokens that follow it
        // in the earlier window just as much.
        const int shift = usesLater ? 0 : start - earlier.front().timestamp;
        for (RecognizedToken token : chosen.subspan(1, chosen.size() - 2)) {
            // Keeps it between the common tokens, whose times may have changed.
            if (windows_) token.timestamp = std::min(std::max(token.timestamp + shift, start), end);
            result.push_back(token);
        }
    }
    /// Returns whether the tokens of the later window are better than those of the earlier one. Both are for
    /// the same sound, whose middle is in the frame `middle`.
    ///
    /// Usually, the window with more tokens wins. But a window that begins or ends within a word may repeat
    /// tokens that were only said once. If the extra tokens are such a repetition, the window whose start or
    /// end is farther away wins.
    bool isLaterBetter(Tokens earlier, Tokens later, int middle) const {
        const bool isLaterLonger = later.size() > earlier.size();
        if (!windows_) return isLaterLonger;
        const bool isRepetition =
            isLaterLonger ? hasRepeatedPart(later, earlier) : hasRepeatedPart(earlier, later);
        if (!isRepetition) return isLaterLonger;
        const int framesAfterLaterStart = middle - windows_->right.decodeStart;
        const int framesBeforeEarlierEnd = windows_->left.end - middle;
        return framesAfterLaterStart > framesBeforeEarlierEnd;
    }
    /// Whether the longer list is the other one with a part of it repeated, like "a b b c" and "a b c".
    bool hasRepeatedPart(Tokens longer, Tokens other) const {
        const auto same = [this](Tokens a, Tokens b) {
            return std::ranges::equal(a, b, [this](const RecognizedToken& x, const RecognizedToken& y) {
                return isSameToken(x.token, y.token, rules_);
            });
        };
        const std::size_t partSize = longer.size() - other.size();
        if (partSize == 0) return false;
        // Tries each place where the part and its repetition could be.
        for (std::size_t start = 0; start + 2 * partSize <= longer.size(); ++start) {
            const auto part = longer.subspan(start, partSize),
                       next = longer.subspan(start + partSize, partSize);
            if (same(part, next) && same(longer.first(start), other.first(start)) &&
                same(longer.subspan(start + partSize), other.subspan(start)))
                return true;
        }
        return false;
    }

    /// Appends what follows the last common token in the later window.
    void appendTail(RecognizedTokens& result, const Match& last) const {
        int next = last.later + 1;
        if (next == int(later_.size())) return;
        if (!canCutBefore(at(later_, next))) {
            // The last common token is within a word.
            const int wordInLater = previousCut(later_, last.later);
            const int wordInResult = previousCut(result, int(result.size()) - 1);
            if (wordInLater >= 0 && wordInResult >= 0) {
                // Replaces the whole word by that of the later window.
                result.resize(std::size_t(wordInResult));
                next = wordInLater;
            } else {
                // The word's start is unknown, so the rest of it is taken from the earlier window.
                result.insert(result.end(), earlier_.begin() + last.earlier + 1,
                              earlier_.begin() + nextCut(earlier_, last.earlier + 1));
                next = afterRestOfWord(next);
            }
        }
        result.insert(result.end(), later_.begin() + next, later_.end());
    }

    const RecognizedTokens &earlier_, &later_;
    const Rules& rules_;
    const std::optional<SeamWindows>& windows_;      ///< if known; `left` is the earlier one
    std::vector<int> earlierIndices_, laterIndices_; ///< of the tokens that may be common
};

struct Word {
    std::size_t first, end;        ///< range of its tokens
    std::string plain, lowercased; ///< both without punctuation at the ends
    bool startsWithLetter, endsSentence;
};

Word wordOf(const RecognizedTokens& tokens, std::size_t first, std::size_t end,
            const TokenPieces& vocabulary) {
    std::string word;
    for (std::size_t i = first; i < end; ++i) word += stripWordBoundaryPrefix(pieceOf(tokens[i], vocabulary));
    const bool endsSentence =
        !word.empty() && std::string_view(".?!:").find(word.back()) != std::string::npos;
    std::u32string letters = platform::utf8::codePoints(word);
    const auto isKept = [](char32_t c) {
        return !platform::codepoints::isPunctuation(c) && !platform::codepoints::isWhiteSpace(c);
    };
    letters.erase(std::find_if(letters.rbegin(), letters.rend(), isKept).base(), letters.end());
    letters.erase(letters.begin(), std::ranges::find_if(letters, isKept));
    std::string plain = platform::utf8::fromCodePoints(letters);
    std::string lowercased = platform::text::lowercased(plain);
    return {.first = first,
            .end = end,
            .plain = std::move(plain),
            .lowercased = std::move(lowercased),
            .startsWithLetter = !letters.empty() && platform::codepoints::isLetter(letters.front()),
            .endsSentence = endsSentence};
}

} // namespace

bool isPunctuationPiece(std::string_view piece) {
    for (std::size_t position = 0; position < piece.size();) {
        const char32_t c = platform::utf8::next(piece, position);
        if (!platform::codepoints::isPunctuation(c) && !platform::codepoints::isSymbol(c)) return false;
    }
    return !piece.empty();
}

bool isSpliceSafePiece(std::string_view piece) { return isWordBoundary(piece) || isPunctuationPiece(piece); }

std::optional<std::set<int>> spliceSafeTokenIds(const TokenPieces& vocabulary) {
    if (vocabulary.empty()) return std::nullopt;
    std::set<int> ids;
    for (const auto& [id, piece] : vocabulary)
        if (isSpliceSafePiece(piece)) ids.insert(id);
    return ids;
}

std::map<int, int> caseVariantCanonicalIds(const TokenPieces& vocabulary) {
    std::map<std::string, std::set<int>> groups;
    for (const auto& [id, piece] : vocabulary) groups[platform::text::lowercased(piece)].insert(id);
    std::map<int, int> canonicalIds;
    for (const auto& [lowercased, ids] : groups) {
        if (ids.size() < 2) continue;
        // The token in lower case represents the group. If there is none, the one with the lowest id does.
        const auto lowercaseId =
            std::ranges::find_if(ids, [&](int id) { return vocabulary.at(id) == lowercased; });
        const int canonicalId = lowercaseId == ids.end() ? *ids.begin() : *lowercaseId;
        for (const int id : ids) canonicalIds[id] = canonicalId;
    }
    return canonicalIds;
}

RecognizedTokens mergeChunks(const RecognizedTokens& left, const RecognizedTokens& right, const Rules& rules,
                             const std::optional<SeamWindows>& seam) {
    if (left.empty()) return right;
    if (right.empty()) return left;
    if (endOf(left.back()) > startOf(right.front())) return Seam(left, right, rules, seam).merged();
    // If the last token before the seam is heard again a little later, it is still the same one.
    constexpr int jitterFrames = 2;
    const bool isRepeated = right.front().timestamp - left.back().timestamp <= jitterFrames &&
                            isSameToken(left.back().token, right.front().token, rules);
    RecognizedTokens both = left;
    both.insert(both.end(), isRepeated ? right.begin() + 1 : right.begin(), right.end());
    return both;
}

RecognizedTokens enforceMonotonicTimestamps(RecognizedTokens tokens) {
    for (std::size_t i = 1; i < tokens.size(); ++i)
        tokens[i].timestamp = std::max(tokens[i].timestamp, tokens[i - 1].timestamp);
    return tokens;
}

RecognizedTokens collapseSeamWordDuplicates(const RecognizedTokens& tokens, const TokenPieces& vocabulary,
                                            double overlapSeconds) {
    if (vocabulary.empty() || tokens.size() < 2) return tokens;
    const long maxGapFrames = std::lround(overlapSeconds / frameSeconds);
    std::vector<Word> words;
    for (std::size_t first = 0; first < tokens.size();) {
        std::size_t end = first + 1;
        while (end < tokens.size() && !isWordBoundary(pieceOf(tokens[end], vocabulary))) ++end;
        words.push_back(wordOf(tokens, first, end, vocabulary));
        first = end;
    }
    std::vector<const Word*> kept;
    for (const Word& word : words) {
        const Word* const last = kept.empty() ? nullptr : kept.back();
        // Identical words stay, because they have probably been said twice.
        const bool differsOnlyInCase =
            last && last->plain != word.plain && last->lowercased == word.lowercased;
        const bool isDuplicate = differsOnlyInCase && !last->endsSentence && word.startsWithLetter &&
                                 tokens[word.first].timestamp - tokens[last->first].timestamp <= maxGapFrames;
        if (!isDuplicate)
            kept.push_back(&word);
        else if (word.plain == word.lowercased)
            kept.back() = &word; // replaces the capitalised word
    }
    RecognizedTokens result;
    for (const Word* word : kept)
        result.insert(result.end(), tokens.begin() + std::ptrdiff_t(word->first),
                      tokens.begin() + std::ptrdiff_t(word->end));
    return result;
}

} // namespace vantor::TokenMerge
