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
/// Returns the terms that were heard where the transcript has other words, by score, best first. Each term
/// appears once per place. If the model also hears the words as they are written, they are correct, and the
/// term was said next to them. Such terms are left out.
std::vector<DetectedTerm> findMisheardTerms(std::span<const TimedWord> words,
                                            const VocabularyRescorer& rescorer,
                                            const VocabularyRescorer::Comparison& comparison);

} // namespace vantor::Rescoring
