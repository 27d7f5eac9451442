#include "VantorAudio/Transducer/SeamGap.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

namespace vantor {

namespace {

RecognizedTokens::iterator lastWordStart(RecognizedTokens& tokens, const WordRules& rules) {
    auto word = tokens.end() - 1;
    while (word != tokens.begin() && !rules.beginsWord(*word)) --word;
    return word;
}

RecognizedTokens::iterator firstWordEnd(RecognizedTokens& tokens, const WordRules& rules) {
    return std::find_if(tokens.begin() + 1, tokens.end(),
                        [&](const RecognizedToken& token) { return rules.beginsWord(token); });
}

/// Whether the word is the neighbour, heard again. Two words can't begin within 2 frames (0.16 s), so it is
/// the same one, even if its text differs. Up to 6 frames apart, it is the same one if the text is equal.
bool repeats(std::span<const RecognizedToken> word, const NeighborWord& neighbor, const WordRules& rules) {
    const int distance = std::abs(word.front().timestamp - neighbor.timestamp);
    return distance <= 2 || (distance <= 6 && !neighbor.text.empty() &&
                             comparableWord(word, rules.vocabulary) == neighbor.text);
}

/// Drops the tokens before the first word start. They are the rest of a word whose start is missing.
void dropUntilWordStart(RecognizedTokens& tokens, const WordRules& rules) {
    tokens.erase(tokens.begin(), std::ranges::find_if(tokens, [&](const RecognizedToken& token) {
                     return rules.beginsWord(token);
                 }));
}

} // namespace

bool WordRules::isPunctuation(const RecognizedToken& token) const {
    const auto piece = vocabulary.find(token.token);
    return piece != vocabulary.end() && TokenMerge::isPunctuationPiece(piece->second);
}

std::string comparableWord(std::span<const RecognizedToken> word, const TokenPieces& vocabulary) {
    std::string text;
    for (const RecognizedToken& token : word) {
        const auto piece = vocabulary.find(token.token);
        if (piece == vocabulary.end()) {
            text += fmt::format("#{}", token.token);
            continue;
        }
        for (std::size_t position = 0; position < piece->second.size();) {
            const char32_t c = platform::utf8::next(piece->second, position);
            if (!platform::codepoints::isPunctuation(c) && !platform::codepoints::isSymbol(c))
                platform::utf8::append(text, c);
        }
    }
    return platform::text::foldedForSearch(text);
}

NeighborWord neighborWord(const RecognizedTokens& tokens, std::size_t index, Direction direction,
                          const WordRules& rules) {
    const bool isForwards = direction == Direction::forwards;
    const std::size_t last = isForwards ? tokens.size() - 1 : 0;
    while (index != last && rules.isPunctuation(tokens[index])) index = isForwards ? index + 1 : index - 1;
    std::size_t first = index, end = index + 1;
    while (first > 0 && !rules.beginsWord(tokens[first])) --first;
    while (end < tokens.size() && !rules.beginsWord(tokens[end])) ++end;
    return {comparableWord(std::span(tokens).subspan(first, end - first), rules.vocabulary),
            tokens[first].timestamp};
}

RecognizedTokens spliceCandidate(const RecognizedTokens& window, const SeamGap& gap, const WordRules& rules) {
    // The gap's first frame may still belong to the word before the gap, if there is one. The gap's last
    // frame may belong to the word after the gap, which always exists.
    const int spliceStart = gap.leadWord ? gap.startFrame + 1 : gap.startFrame;
    const int spliceEnd = gap.endFrame - 1;
    RecognizedTokens candidate;
    std::size_t next = window.size(); // the token after those in the gap
    for (std::size_t i = 0; i < window.size(); ++i) {
        if (window[i].timestamp < spliceStart || window[i].timestamp >= spliceEnd) continue;
        candidate.push_back(window[i]);
        next = i + 1;
    }

    // Add the rest of the last word, to see whether it ends in the gap. If not, the whole word is dropped.
    bool endsAfterGap = false;
    if (rules.areWordsMarked()) {
        for (; next < window.size() && !rules.isMarkedWordStart(window[next]); ++next) {
            // Punctuation ends the word, unless the next token continues the word, as in "don't".
            const bool continues = next + 1 < window.size() && !rules.mayCutBefore(window[next + 1]);
            if (rules.isPunctuation(window[next]) && !continues) break;
            if (window[next].timestamp >= gap.endFrame) endsAfterGap = true;
            candidate.push_back(window[next]);
        }
    }
    dropUntilWordStart(candidate, rules);
    if (endsAfterGap && !candidate.empty()) candidate.erase(lastWordStart(candidate, rules), candidate.end());

    // Drop words that only repeat the word before the gap (`leadWord`) or after it (`tailWord`).
    while (gap.leadWord && !candidate.empty()) {
        const auto end = firstWordEnd(candidate, rules);
        if (!repeats({candidate.begin(), end}, *gap.leadWord, rules)) break;
        candidate.erase(candidate.begin(), end);
    }
    while (!candidate.empty()) {
        const auto word = lastWordStart(candidate, rules);
        if (!repeats({word, candidate.end()}, gap.tailWord, rules)) break;
        candidate.erase(word, candidate.end());
    }
    // Of several punctuation marks at the end, keep only the first.
    while (candidate.size() >= 2 && rules.isPunctuation(candidate.back()) &&
           rules.isPunctuation(candidate[candidate.size() - 2]))
        candidate.pop_back();
    dropUntilWordStart(candidate, rules);
    return candidate;
}

bool isConfidentSplice(const RecognizedTokens& candidate) {
    if (candidate.empty()) return false;
    std::vector<float> confidences;
    for (const RecognizedToken& token : candidate) confidences.push_back(token.confidence);
    const auto median = confidences.begin() + std::ssize(confidences) / 2;
    std::ranges::nth_element(confidences, median);
    return *median >= 0.7f;
}

} // namespace vantor
