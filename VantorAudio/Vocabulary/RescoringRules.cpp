#include "VantorAudio/Vocabulary/RescoringRules.h"

#include "Platform/Text/Characters.h"
#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"
#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <set>

namespace vantor::Rescoring {

namespace constants = ContextBiasingConstants;

namespace {

using Words = std::set<std::string_view>;

/// Words that count as stopwords anywhere, even as part of a phrase.
const Words stopwordsEvenInPhrases{
    "a",    "an",   "the",   "some",  "any", "no",    "every", "each",  "all",   "and",    "or",      "but",
    "so",   "if",   "then",  "than",  "as",  "in",    "on",    "at",    "to",    "for",    "of",      "with",
    "by",   "from", "up",    "down",  "out", "about", "into",  "over",  "after", "before", "between", "under",
    "is",   "are",  "was",   "were",  "be",  "been",  "being", "am",    "have",  "has",    "had",     "do",
    "does", "did",  "will",  "would", "can", "could", "i",     "you",   "he",    "she",    "it",      "we",
    "they", "me",   "him",   "her",   "us",  "them",  "my",    "your",  "his",   "its",    "our",     "their",
    "this", "that", "these", "those", "who", "what",  "which", "where", "when",  "how",    "why"};
/// Words that only count as stopwords on their own, because phrases with them are often terms ("New York").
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

bool isStopwordEvenInPhrase(std::string_view word) { return stopwordsEvenInPhrases.contains(word); }
bool isStopword(std::string_view word) {
    return isStopwordEvenInPhrase(word) || otherStopwords.contains(word);
}

bool isMuchShorter(std::string_view word, std::string_view term) {
    const auto length = platform::text::characterCount(word);
    return length <= constants::shortWordMaxLength &&
           float(length) / float(platform::text::characterCount(term)) < constants::lengthRatioThreshold;
}

bool isCloseSpelling(const CTCMatchCandidate& candidate) {
    // Compares the words with their possessive endings (`similarity`), then without.
    return candidate.similarity >= constants::closeSpellingSimilarity ||
           holdsForTermOrAlias(candidate, [](const std::string& words, const std::string& term) {
               return VocabularyText::stringSimilarity(words, term) >= constants::closeSpellingSimilarity;
           });
}

/// A repetition such as "Acme Acme" is plausible if the transcript nearly has it ("Acme Acne").
bool isTextSupportedRepetition(const CTCMatchCandidate& candidate) {
    return candidate.similarity == 1 ||
           holdsForTermOrAlias(candidate, [](const std::string& words, const std::string& term) {
               return VocabularyText::editDistance(words, term) < 2;
           });
}

} // namespace vantor::Rescoring
