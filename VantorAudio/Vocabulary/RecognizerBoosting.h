#pragma once

#include "VantorAudio/Recognition/VocabularyBoosting.h"
#include "VantorAudio/Vocabulary/VocabularyBoostingSession.h"

namespace vantor {

/// Wraps a VocabularyBoostingSession for recognisers. Throws what that throws.
VocabularyBoosting makeVocabularyBoosting(CustomVocabularyContext vocabulary, const CtcModels& models,
                                          const VocabularyRescorer::Config& config,
                                          const VocabularyBoostingSession::Thresholds& thresholds = {});

} // namespace vantor
