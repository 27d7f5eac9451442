#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <string_view>

/// Rules that keep ordinary words from being replaced by terms. "Normalised" words are results of
/// VocabularyText::normalizeForSimilarity.
namespace vantor::Rescoring {

/// Return whether a word is very common, such as "the". The second function is for words within phrases, and
/// knows fewer words.
bool isStopword(std::string_view normalizedWord);
bool isMultiWordStopword(std::string_view normalizedWord);

/// Returns whether a word is short, and so much shorter than the term that it can't be the whole term.
bool isMuchShorter(std::string_view normalizedWord, std::string_view vocabTerm);

/// Returns whether the words are spelled much like the term, ignoring possessives.
bool isCloseSpelling(const CTCMatchCandidate& candidate);
/// Returns whether the words match the term except for at most one character. In this case, the term may
/// really have been said twice.
bool isTextSupportedRepetition(const CTCMatchCandidate& candidate);

} // namespace vantor::Rescoring
