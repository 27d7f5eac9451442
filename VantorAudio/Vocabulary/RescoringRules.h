#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <string_view>

/// What keeps ordinary words from giving way to terms. Words are normalised.
namespace vantor::Rescoring {

/// Very common words; the second set is for those that stand among others.
bool isStopword(std::string_view normalizedWord);
bool isMultiWordStopword(std::string_view normalizedWord);

/// A short word that can hardly be the whole term.
bool isMuchShorter(std::string_view normalizedWord, std::string_view vocabTerm);

/// Whether the words look like the term, possessives aside.
bool isCloseSpelling(const CTCMatchCandidate& candidate);
/// Whether they are the term but for a character: people do say a thing twice.
bool isTextSupportedRepetition(const CTCMatchCandidate& candidate);

} // namespace vantor::Rescoring
