#pragma once

#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <memory>
#include <span>
#include <vector>

namespace vantor::Rescoring {

/// A term that the CTC model hears, and the transcript's words at that point.
struct DetectedTerm {
    std::shared_ptr<const CustomVocabularyTerm> term;
    IndexRange words;
};
/// Returns the terms by score, best first, each place once. Leaves out words that the model hears, too: they
/// were said next to a term, not misheard for it.
std::vector<DetectedTerm> findMisheardTerms(std::span<const TimedWord> words,
                                            const VocabularyRescorer& rescorer,
                                            const VocabularyRescorer::Comparison& comparison);

} // namespace vantor::Rescoring
