#pragma once

#include "VantorAudio/Recognition/VocabularyBoosting.h"
#include "VantorAudio/Vocabulary/VocabularyBoostingSession.h"

namespace vantor {

/// Returns a function that replaces misheard words in the results of a speech recogniser with the user's
/// terms. Throws what VocabularyBoostingSession throws.
VocabularyBoosting makeVocabularyBoosting(CustomVocabularyContext vocabulary, const CtcModels& models,
                                          const VocabularyRescorer::Config& config,
                                          const VocabularyBoostingSession::Thresholds& thresholds = {});

} // namespace vantor
