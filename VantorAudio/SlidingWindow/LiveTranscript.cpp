#include "VantorAudio/SlidingWindow/LiveTranscript.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <algorithm>

namespace vantor {

namespace text = platform::text;

namespace {

std::string joined(std::string_view a, std::string_view b, std::string_view separator) {
    std::string result(a);
    if (!a.empty() && !b.empty()) result += separator;
    return result += b;
}

bool isPunctuationOrSymbol(std::string_view character) {
    const char32_t first = platform::utf8::first(character);
    return platform::codepoints::isPunctuation(first) || platform::codepoints::isSymbol(first);
}

bool isPunctuationOrBlank(std::string_view character) {
    return platform::codepoints::isPunctuation(platform::utf8::first(character)) ||
           text::trimmed(character, text::Space::blanksAndBreaks).empty();
}

/// Returns the word in lower case, without the characters at its ends for which `isEdge` is true.
std::string bare(std::string_view word, bool (*isEdge)(std::string_view character)) {
    const std::string lower = text::lowercased(word);
    auto letters = text::characters(lower);
    while (!letters.empty() && isEdge(letters.back())) letters.pop_back();
    const auto first = std::ranges::find_if_not(letters, isEdge);
    return text::joined(std::vector<std::string_view>(first, letters.end()), "");
}

struct SplitText {
    std::string_view firstWord, rest;
};
/// Splits a text into its first word and the rest.
SplitText splitFirstWord(std::string_view sentence) {
    const auto skipSpaces = [](std::string_view piece) {
        return piece.substr(std::min(piece.find_first_not_of(' '), piece.size()));
    };
    sentence = skipSpaces(sentence);
    const std::size_t end = std::min(sentence.find(' '), sentence.size());
    return {sentence.substr(0, end), skipSpaces(sentence.substr(end))};
}

/// Removes `tail` and the separator before it. Returns whether they were there.
bool removeFromEnd(std::string& transcript, const std::string& tail, const std::string& separator) {
    if (text::equal(transcript, tail)) {
        transcript.clear();
        return true;
    }
    if (!transcript.ends_with(separator + tail)) return false;
    transcript.resize(transcript.size() - separator.size() - tail.size());
    return true;
}

} // namespace

void LiveTranscript::confirm() {
    confirmed = whole();
    unconfirmed.clear();
}

void LiveTranscript::append(std::string_view next) { unconfirmed = joined(unconfirmed, next, separator); }

std::string LiveTranscript::whole() const { return joined(confirmed, unconfirmed, separator); }

void LiveTranscript::retract(const std::string& dropped, const Corrections& corrections) {
    // The transcript may have the text as it was recognised or as it was corrected.
    std::vector<std::string> candidates{dropped, renderingReplacements(dropped, corrections.replacements)};
    // Often, only the window's last word is dropped. If it was corrected together with the one before it, the
    // transcript has `lastWord` instead. Japanese text, without a separator, has no such word.
    if (corrections.lastWord && !separator.empty()) candidates.push_back(*corrections.lastWord);
    for (const std::string& candidate : candidates) {
        if (removeFromEnd(unconfirmed, candidate, separator)) return;
        // The text may begin in the confirmed part.
        if (const std::string tail = separator + unconfirmed;
            !unconfirmed.empty() && candidate.ends_with(tail) &&
            removeFromEnd(confirmed, candidate.substr(0, candidate.size() - tail.size()), separator)) {
            unconfirmed.clear();
            return;
        }
        if (removeFromEnd(confirmed, candidate, separator)) return;
    }
}

std::string LiveTranscript::completeLastWord(std::string_view windowText, std::string_view rawText,
                                             std::string_view previousRawWord) {
    std::string& target = unconfirmed.empty() ? confirmed : unconfirmed;
    if (target.empty()) return std::string(windowText);
    MidWordJoin join = joiningMidWordStart(target, windowText, rawText, previousRawWord);
    target = std::move(join.previous);
    return std::move(join.rest);
}

MidWordJoin joiningMidWordStart(std::string_view previous, std::string_view windowText,
                                std::string_view rawWindowText, std::string_view previousRawWord) {
    const auto [fragment, rest] = splitFirstWord(windowText); // such as "scription" and "works" after "tran"
    // If the raw text begins differently, a whole term of the user's vocabulary has replaced the fragment.
    if (fragment.empty() || fragment != splitFirstWord(rawWindowText).firstWord)
        return {std::string(previous), std::string(windowText)};

    // The fragment completes the last word. But if a term of the vocabulary has replaced that word, it is
    // already complete, and only the punctuation of the fragment is added.
    const auto letters = text::characters(fragment);
    const auto firstPunctuation = std::ranges::find_if(letters, isPunctuationOrSymbol);
    const std::size_t punctuationStart = firstPunctuation == letters.end()
                                             ? fragment.size()
                                             : std::size_t(firstPunctuation->data() - fragment.data());
    const auto words = VocabularyText::words(previous);
    const bool isUnchanged = text::equal(bare(words.empty() ? "" : words.back(), isPunctuationOrSymbol),
                                         bare(previousRawWord, isPunctuationOrSymbol));
    return {std::string(previous).append(fragment.substr(isUnchanged ? 0 : punctuationStart)),
            std::string(rest)};
}

std::string renderingReplacements(std::string_view sentence, std::span<const RescoringResult> replacements) {
    const auto wordsOf = [](std::string_view piece) {
        const auto words = VocabularyText::words(piece);
        return std::vector<std::string>(words.begin(), words.end());
    };
    std::vector<std::string> words = wordsOf(sentence);
    for (const RescoringResult& replacement : replacements) {
        if (!replacement.shouldReplace || replacement.replacementWord.value_or("").empty()) continue;
        const std::vector<std::string> originalWords = wordsOf(replacement.originalWord);
        const auto found = std::ranges::find_end(words, originalWords);
        if (found.empty()) continue;
        *found.begin() =
            VocabularyText::preservingBoundaryPunctuation(*replacement.replacementWord, originalWords);
        words.erase(found.begin() + 1, found.end());
    }
    return text::joined(words, " ");
}

/// "Rendered" text is the text with the replacements.
std::optional<std::string> renderedLastWord(std::string_view rawText, std::string_view correctedText,
                                            std::span<const RescoringResult> replacements) {
    const auto rawWords = VocabularyText::words(rawText);
    if (rawWords.empty()) return std::nullopt;
    const std::string last = bare(rawWords.back(), isPunctuationOrBlank);
    // A term of the user's vocabulary may have replaced this word.
    const auto replacement =
        std::find_if(replacements.rbegin(), replacements.rend(), [&](const RescoringResult& each) {
            return each.shouldReplace && text::equal(bare(each.originalWord, isPunctuationOrBlank), last);
        });
    if (replacement != replacements.rend() && !replacement->replacementWord.value_or("").empty())
        return replacement->replacementWord;
    const auto words = VocabularyText::words(correctedText);
    return words.empty() ? std::nullopt : std::optional(std::string(words.back()));
}

} // namespace vantor
