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

/// Whether the word is its neighbour, heard again: it begins within 2 frames of it, or within 6 frames and
/// has the same text.
bool repeats(std::span<const RecognizedToken> word, const NeighborWord& neighbor, const WordRules& rules) {
    const int distance = std::abs(word.front().timestamp - neighbor.timestamp);
    return distance <= 2 || (distance <= 6 && !neighbor.text.empty() &&
                             comparableWord(word, rules.vocabulary) == neighbor.text);
}

/// Drops the rest of a word whose start is missing.
void trimHead(RecognizedTokens& tokens, const WordRules& rules) {
    tokens.erase(tokens.begin(), std::ranges::find_if(tokens, [&](const RecognizedToken& token) {
                     return rules.beginsWord(token);
                 }));
}

} // namespace

bool WordRules::isPunctuation(const RecognizedToken& token) const {
    const auto piece = vocabulary.find(token.token);
    return piece != vocabulary.end() && TokenMerge::isPunctuationPiece(piece->second);
}

bool WordRules::isMarkedWordStart(const RecognizedToken& token) const {
    return spliceSafeTokenIds && spliceSafeTokenIds->contains(token.token) && !isPunctuation(token);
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

NeighborWord neighborWord(const RecognizedTokens& tokens, std::size_t from, int step,
                          const WordRules& rules) {
    const std::size_t last = step < 0 ? 0 : tokens.size() - 1;
    while (from != last && rules.isPunctuation(tokens[from])) from += std::size_t(step);
    std::size_t first = from, end = from + 1;
    while (first > 0 && !rules.beginsWord(tokens[first])) --first;
    while (end < tokens.size() && !rules.beginsWord(tokens[end])) ++end;
    return {comparableWord(std::span(tokens).subspan(first, end - first), rules.vocabulary),
            tokens[first].timestamp};
}

RecognizedTokens spliceCandidate(const RecognizedTokens& window, const SeamGap& gap, const WordRules& rules) {
    const int firstFrame = gap.startFrame + (gap.leadWord ? 1 : 0), lastFrame = gap.endFrame - 1;
    RecognizedTokens candidate;
    std::size_t next = window.size();
    for (std::size_t i = 0; i < window.size(); ++i) {
        if (window[i].timestamp < firstFrame || window[i].timestamp >= lastFrame) continue;
        candidate.push_back(window[i]);
        next = i + 1;
    }

    // The last word that begins in the gap is completed, but dropped if it ends after the gap.
    bool endsAfterGap = false;
    const auto isSafe = [&](const RecognizedToken& token) {
        return rules.spliceSafeTokenIds->contains(token.token);
    };
    for (; rules.spliceSafeTokenIds && next < window.size() && !rules.isMarkedWordStart(window[next]);
         ++next) {
        RecognizedToken token = window[next];
        if (rules.isPunctuation(token) && isSafe(token) &&
            (next + 1 == window.size() || isSafe(window[next + 1])))
            break;
        endsAfterGap = endsAfterGap || token.timestamp >= gap.endFrame;
        token.timestamp = std::min(token.timestamp, lastFrame);
        candidate.push_back(token);
    }
    trimHead(candidate, rules);
    if (endsAfterGap && !candidate.empty()) candidate.erase(lastWordStart(candidate, rules), candidate.end());

    // Drop words that only repeat the ones next to the gap.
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
    while (candidate.size() >= 2 && rules.isPunctuation(candidate.back()) &&
           rules.isPunctuation(candidate[candidate.size() - 2]))
        candidate.pop_back();
    trimHead(candidate, rules);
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
