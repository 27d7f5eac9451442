#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <string_view>

/// Rules that keep ordinary words from being replaced by terms. "Normalised" words are results of
/// VocabularyText::normalizeForSimilarity.
namespace vantor::Rescoring {

/// Returns whether a word is very common, such as "the" or "new".
bool isStopword(std::string_view normalizedWord);
/// The same for a word of a phrase. Leaves out words that are often part of terms, such as "new".
bool isStopwordInPhrase(std::string_view normalizedWord);

/// Returns whether a word is short, and so much shorter than the term that it can't be the whole term.
bool isMuchShorter(std::string_view normalizedWord, std::string_view vocabTerm);

/// Returns whether the words are spelled much like the term, ignoring possessives.
bool isCloseSpelling(const CTCMatchCandidate& candidate);
/// Returns whether a replacement may repeat a term that stands next to it. For this, the transcript's text
/// must support the term: the words to replace differ from it in at most one character.
bool isTextSupportedRepetition(const CTCMatchCandidate& candidate);

} // namespace vantor::Rescoring
