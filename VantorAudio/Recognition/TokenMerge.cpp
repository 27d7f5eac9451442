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
    const auto first = rules.caseVariantIds.find(a), second = rules.caseVariantIds.find(b);
    return first != rules.caseVariantIds.end() && second != rules.caseVariantIds.end() &&
           first->second == second->second;
}

/// Joins the tokens of two windows that overlap in time: `left` and `right`.
class Seam {
public:
    Seam(const RecognizedTokens& left, const RecognizedTokens& right, const Rules& rules,
         const std::optional<SeamWindows>& windows)
        : left_(left), right_(right), rules_(rules), windows_(windows) {
        const double leftEnd = endOf(left.back()), rightStart = startOf(right.front());
        for (int i = 0; i < int(left.size()); ++i)
            if (endOf(at(left, i)) > rightStart - rules.overlapSeconds) overlapLeft_.push_back(i);
        for (int i = 0; i < int(right.size()); ++i)
            if (startOf(at(right, i)) < leftEnd + rules.overlapSeconds) overlapRight_.push_back(i);
    }

    RecognizedTokens merged() const {
        const auto matcher = [this](int i, int j) { return isSame(i, j); };
        std::vector<Match> matches;
        const auto add = [&](const SequenceMatch& run) {
            for (int k = 0; k < run.length; ++k)
                matches.push_back(
                    {at(overlapLeft_, run.leftStartIndex + k), at(overlapRight_, run.rightStartIndex + k)});
        };
        const auto longest = SequenceMatcher::findLongestRun(overlapLeft_, overlapRight_, 1,
                                                             SequenceMatcher::TieBreak::earliest, matcher);
        // A single run of common tokens is trusted if it covers half of the overlap. Otherwise, the windows
        // differ in several places, and all tokens that they have in the same order are used.
        if (longest && longest->length >= std::max(int(overlapLeft_.size()), 3) / 2)
            add(*longest);
        else
            std::ranges::for_each(
                SequenceMatcher::findLongestCommonSubsequence(overlapLeft_, overlapRight_, matcher), add);
        return matches.empty() ? mergedByMidpoint() : mergedAt(matches);
    }

private:
    /// The indices of a common token in both lists.
    struct Match {
        int left, right;
    };

    bool isSpliceSafe(const RecognizedToken& token) const {
        return !rules_.spliceSafeTokenIds || rules_.spliceSafeTokenIds->contains(token.token);
    }
    /// Returns the first index, beginning at `from`, before which the text can be cut. If there is none,
    /// returns the list's length.
    int firstSpliceSafe(const RecognizedTokens& tokens, int from) const {
        return int(std::find_if(tokens.begin() + from, tokens.end(),
                                [this](const RecognizedToken& token) { return isSpliceSafe(token); }) -
                   tokens.begin());
    }
    /// Returns the last index up to `from` before which the text can be cut, or -1 if there is none.
    int lastSpliceSafe(const RecognizedTokens& tokens, int from) const {
        while (from >= 0 && !isSpliceSafe(at(tokens, from))) --from;
        return from;
    }

    /// Whether the token `i` on the left is the token `j` on the right: the text is the same, and the times
    /// differ by less than half of the overlap.
    bool isSame(int i, int j) const {
        const RecognizedToken &a = at(left_, i), &b = at(right_, j);
        return std::abs(startOf(a) - startOf(b)) < rules_.overlapSeconds * 0.5 &&
               isSameToken(a.token, b.token, rules_);
    }

    /// Cuts both windows in the middle of the overlap. Used if they have no common tokens.
    RecognizedTokens mergedByMidpoint() const {
        const double middle = (endOf(left_.back()) + startOf(right_.front())) / 2;
        const auto firstFrom = [&](const RecognizedTokens& tokens) {
            return int(std::ranges::find_if(
                           tokens, [&](const RecognizedToken& token) { return startOf(token) >= middle; }) -
                       tokens.begin());
        };
        int cutLeft = firstFrom(left_), cutRight = firstFrom(right_);
        if (cutLeft > 0) cutLeft = firstSpliceSafe(left_, cutLeft);
        if (const int safe = firstSpliceSafe(right_, cutRight); safe < int(right_.size())) cutRight = safe;
        RecognizedTokens result(left_.begin(), left_.begin() + cutLeft);
        result.insert(result.end(), right_.begin() + cutRight, right_.end());
        return result;
    }

    /// Returns a common token with the time from the more reliable window. A window is less reliable near its
    /// edges, where sound is cut off.
    RecognizedToken commonToken(const Match& match) const {
        RecognizedToken token = at(left_, match.left);
        if (!windows_) return token;
        constexpr int edgeFrames = 5;
        const RecognizedToken& other = at(right_, match.right);
        const int framesAfterRightStart = other.timestamp - windows_->right.decodeStart;
        const int framesBeforeLeftEnd = windows_->left.end - token.timestamp;
        if (framesAfterRightStart > edgeFrames || framesBeforeLeftEnd < framesAfterRightStart) {
            token.timestamp = other.timestamp;
            token.duration = other.duration;
        }
        return token;
    }

    /// Between two common tokens, the windows differ. Returns whether to use the right one. The window with
    /// more tokens usually wins. But if it begins or ends within a word, it may only repeat some tokens.
    bool isRightBetter(const Match& from, const Match& to) const {
        const std::span left(left_.begin() + from.left, left_.begin() + to.left + 1),
            right(right_.begin() + from.right, right_.begin() + to.right + 1);
        const bool isRightLonger = right.size() > left.size();
        if (!windows_ || !(isRightLonger ? repeatsPart(right, left) : repeatsPart(left, right)))
            return isRightLonger;
        const int middle = (commonToken(from).timestamp + commonToken(to).timestamp) / 2;
        return middle - windows_->right.decodeStart > windows_->left.end - middle;
    }
    /// Whether the longer list is the other one with a part of it repeated, like "a b b c" and "a b c".
    bool repeatsPart(std::span<const RecognizedToken> longer, std::span<const RecognizedToken> other) const {
        const std::size_t extra = longer.size() - other.size();
        const auto same = [this](std::span<const RecognizedToken> a, std::span<const RecognizedToken> b) {
            return std::ranges::equal(a, b, [this](const RecognizedToken& x, const RecognizedToken& y) {
                return isSameToken(x.token, y.token, rules_);
            });
        };
        for (std::size_t first = 0; extra > 0 && first + 2 * extra <= longer.size(); ++first)
            if (same(longer.subspan(first, extra), longer.subspan(first + extra, extra)) &&
                same(longer.first(first), other.first(first)) &&
                same(longer.subspan(first + extra), other.subspan(first)))
                return true;
        return false;
    }

    /// Joins the windows at their common tokens.
    RecognizedTokens mergedAt(const std::vector<Match>& matches) const {
        RecognizedTokens result(left_.begin(), left_.begin() + matches.front().left);
        for (std::size_t k = 0; k < matches.size(); ++k) {
            const RecognizedToken token = commonToken(matches[k]);
            result.push_back(token);
            if (k + 1 == matches.size()) break;
            const Match &from = matches[k], &to = matches[k + 1];
            const bool isRight = isRightBetter(from, to);
            const RecognizedTokens& source = isRight ? right_ : left_;
            // If the common token has got the right window's time, the left tokens after it are shifted as
            // well.
            const int shift = isRight ? 0 : token.timestamp - at(left_, from.left).timestamp;
            const int latest = commonToken(to).timestamp;
            for (int i = (isRight ? from.right : from.left) + 1; i < (isRight ? to.right : to.left); ++i) {
                RecognizedToken between = at(source, i);
                if (windows_)
                    between.timestamp =
                        std::min(std::max(between.timestamp + shift, token.timestamp), latest);
                result.push_back(between);
            }
        }
        appendTail(result, matches.back());
        return result;
    }

    /// Appends what follows the last common token in the right window. If that is within a word, the whole
    /// word is taken from the right.
    void appendTail(RecognizedTokens& result, const Match& last) const {
        int next = last.right + 1;
        if (next == int(right_.size())) return;
        if (!isSpliceSafe(at(right_, next))) {
            const int wordInRight = lastSpliceSafe(right_, last.right);
            const int wordInResult = lastSpliceSafe(result, int(result.size()) - 1);
            if (wordInRight >= 0 && wordInResult >= 0) {
                result.resize(std::size_t(wordInResult));
                next = wordInRight;
            } else {
                result.insert(result.end(), left_.begin() + last.left + 1,
                              left_.begin() + firstSpliceSafe(left_, last.left + 1));
                if (const int safe = firstSpliceSafe(right_, next); safe < int(right_.size())) next = safe;
            }
        }
        result.insert(result.end(), right_.begin() + next, right_.end());
    }

    const RecognizedTokens &left_, &right_;
    const Rules& rules_;
    const std::optional<SeamWindows>& windows_;
    std::vector<int> overlapLeft_, overlapRight_; ///< indices of the tokens that may be common
};

struct Word {
    std::size_t first, end;       ///< range of its tokens
    std::string core, lowercased; ///< the word without punctuation at its ends
    bool startsWithLetter, endsSentence;
};

Word wordOf(const RecognizedTokens& tokens, std::size_t first, std::size_t end,
            const TokenPieces& vocabulary) {
    std::string word;
    for (std::size_t i = first; i < end; ++i) word += stripWordBoundaryPrefix(pieceOf(tokens[i], vocabulary));
    const bool endsSentence =
        !word.empty() && std::string_view(".?!:").find(word.back()) != std::string::npos;
    std::u32string letters = platform::utf8::codePoints(word);
    const auto isCore = [](char32_t c) {
        return !platform::codepoints::isPunctuation(c) && !platform::codepoints::isWhiteSpace(c);
    };
    letters.erase(std::find_if(letters.rbegin(), letters.rend(), isCore).base(), letters.end());
    letters.erase(letters.begin(), std::ranges::find_if(letters, isCore));
    std::string core = platform::utf8::fromCodePoints(letters);
    std::string lowercased = platform::text::lowercased(core);
    return {first,
            end,
            std::move(core),
            std::move(lowercased),
            !letters.empty() && platform::codepoints::isLetter(letters.front()),
            endsSentence};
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
        const auto plain = std::ranges::find_if(ids, [&](int id) { return vocabulary.at(id) == lowercased; });
        for (const int id : ids) canonicalIds[id] = plain == ids.end() ? *ids.begin() : *plain;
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
    both.insert(both.end(), right.begin() + isRepeated, right.end());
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
        const bool isVariant = last && !last->endsSentence && word.startsWithLetter &&
                               last->core != word.core && last->lowercased == word.lowercased &&
                               tokens[word.first].timestamp - tokens[last->first].timestamp <= maxGapFrames;
        if (!isVariant)
            kept.push_back(&word);
        else if (word.core == word.lowercased)
            kept.back() = &word;
    }
    RecognizedTokens result;
    for (const Word* word : kept)
        result.insert(result.end(), tokens.begin() + std::ptrdiff_t(word->first),
                      tokens.begin() + std::ptrdiff_t(word->end));
    return result;
}

} // namespace vantor::TokenMerge
