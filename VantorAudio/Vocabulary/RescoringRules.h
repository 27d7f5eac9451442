#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <string_view>

/// Rules that keep ordinary words from being replaced by terms. Words are normalised.
namespace vantor::Rescoring {

/// Whether a word is very common. Within phrases, the second function applies, which knows fewer words.
bool isStopword(std::string_view normalizedWord);
bool isMultiWordStopword(std::string_view normalizedWord);

/// Whether a word is short, and too short to be the whole term.
bool isMuchShorter(std::string_view normalizedWord, std::string_view vocabTerm);

/// Whether the words are spelled much like the term, ignoring possessives.
bool isCloseSpelling(const CTCMatchCandidate& candidate);
/// Whether the words match the term except for one character, so that it may really have been said twice.
bool isTextSupportedRepetition(const CTCMatchCandidate& candidate);

} // namespace vantor::Rescoring
