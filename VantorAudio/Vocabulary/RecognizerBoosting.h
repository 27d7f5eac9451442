#pragma once

#include "VantorAudio/Recognition/VocabularyBoosting.h"
#include "VantorAudio/Vocabulary/VocabularyBoostingSession.h"

namespace vantor {

/// A session as recognisers take it. Throws as VocabularyBoostingSession does.
VocabularyBoosting makeVocabularyBoosting(CustomVocabularyContext vocabulary, const CtcModels& models,
                                          const VocabularyRescorer::Config& config,
                                          const VocabularyBoostingSession::Thresholds& thresholds = {});

} // namespace vantor
