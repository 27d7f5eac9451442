#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <string_view>

/// Rules that keep ordinary words from being replaced by terms. "Normalised" words are results of
/// VocabularyText::normalizeForSimilarity.
namespace vantor::Rescoring {

/// Returns whether a word is very common, such as "the" or "new".
bool isStopword(std::string_view normalizedWord);
/// Returns whether a word also counts as very common within a phrase. "New" doesn't, for example, because it
/// is part of many terms, such as "New York".
bool isStopwordEvenInPhrase(std::string_view normalizedWord);

/// Returns whether a word is short, and so much shorter than the term that it can't be the whole term.
bool isMuchShorter(std::string_view normalizedWord, std::string_view vocabTerm);

/// Returns whether the words are spelled much like the term, ignoring possessives.
bool isCloseSpelling(const CTCMatchCandidate& candidate);
/// Returns whether a repetition such as "Acme Acme" is plausible, because the text nearly has it: the words
/// to replace differ from the term or its alias in at most one character, ignoring possessives.
bool isTextSupportedRepetition(const CTCMatchCandidate& candidate);

} // namespace vantor::Rescoring
