#include "VantorAudio/Vocabulary/RescoringRules.h"

#include "Platform/Text/Characters.h"
#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"
#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <set>

namespace vantor::Rescoring {

namespace constants = ContextBiasingConstants;

namespace {

using Words = std::set<std::string_view>;

/// For the words of a phrase.
const Words multiWordStopwords{
    "a",    "an",   "the",   "some",  "any", "no",    "every", "each",  "all",   "and",    "or",      "but",
    "so",   "if",   "then",  "than",  "as",  "in",    "on",    "at",    "to",    "for",    "of",      "with",
    "by",   "from", "up",    "down",  "out", "about", "into",  "over",  "after", "before", "between", "under",
    "is",   "are",  "was",   "were",  "be",  "been",  "being", "am",    "have",  "has",    "had",     "do",
    "does", "did",  "will",  "would", "can", "could", "i",     "you",   "he",    "she",    "it",      "we",
    "they", "me",   "him",   "her",   "us",  "them",  "my",    "your",  "his",   "its",    "our",     "their",
    "this", "that", "these", "those", "who", "what",  "which", "where", "when",  "how",    "why"};
/// Only for single words, because they are often part of terms of several words.
const Words otherStopwords{"go",    "goes", "went",  "come",    "comes", "came",  "get",  "got",
                           "take",  "took", "make",  "made",    "say",   "said",  "see",  "saw",
                           "know",  "knew", "think", "thought", "just",  "also",  "only", "even",
                           "still", "now",  "here",  "there",   "very",  "well",  "back", "way",
                           "own",   "new",  "old",   "good",    "great", "first", "last"};

std::string withoutPossessive(std::string_view text) {
    std::string key = VocabularyText::matchKey(text);
    if (key.ends_with("'s"))
        key.resize(key.size() - 2);
    else if (key.ends_with("s'"))
        key.pop_back();
    return key;
}

/// Returns whether `comparison` is true of the words and the term, or of the words and the alias.
template<class Comparison>
bool holdsForTermOrAlias(const CTCMatchCandidate& candidate, const Comparison& comparison) {
    const std::string original = withoutPossessive(candidate.originalPhrase);
    return comparison(original, withoutPossessive(candidate.vocabTerm)) ||
           (candidate.matchedAlias && comparison(original, withoutPossessive(*candidate.matchedAlias)));
}

} // namespace

bool isStopwordInPhrase(std::string_view word) { return multiWordStopwords.contains(word); }
bool isStopword(std::string_view word) { return isStopwordInPhrase(word) || otherStopwords.contains(word); }

bool isMuchShorter(std::string_view word, std::string_view term) {
    const auto length = platform::text::characterCount(word);
    return length <= constants::shortWordMaxLength &&
           float(length) / float(platform::text::characterCount(term)) < constants::lengthRatioThreshold;
}

bool isCloseSpelling(const CTCMatchCandidate& candidate) {
    // The candidate's own similarity is that of the words with their possessive endings.
    return candidate.similarity >= constants::closeSpellingSimilarity ||
           holdsForTermOrAlias(candidate, [](const std::string& words, const std::string& term) {
               return VocabularyText::stringSimilarity(words, term) >= constants::closeSpellingSimilarity;
           });
}

bool isTextSupportedRepetition(const CTCMatchCandidate& candidate) {
    return candidate.similarity == 1 ||
           holdsForTermOrAlias(candidate, [](const std::string& words, const std::string& term) {
               return VocabularyText::editDistance(words, term) < 2;
           });
}

} // namespace vantor::Rescoring
