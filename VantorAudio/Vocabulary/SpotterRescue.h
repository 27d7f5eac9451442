#pragma once

#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <memory>
#include <span>
#include <vector>

namespace vantor::Rescoring {

/// A term that the CTC model hears in the audio, and the transcript's words at that point.
struct DetectedTerm {
    std::shared_ptr<const CustomVocabularyTerm> term;
    IndexRange words;
};
/// Returns the terms that were heard where the transcript has other words, by score, best first. Each term
/// appears once per place. Leaves out a term if the model also hears the words as they are written: then they
/// are correct, and must not be replaced.
std::vector<DetectedTerm> findMisheardTerms(std::span<const TimedWord> words,
                                            const VocabularyRescorer& rescorer,
                                            const VocabularyRescorer::Comparison& comparison);

} // namespace vantor::Rescoring
