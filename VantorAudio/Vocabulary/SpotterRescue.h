#pragma once

#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <memory>
#include <span>
#include <vector>

namespace vantor::Rescoring {

/// A term that the CTC model hears, and the words that stand there.
struct HeardTerm {
    std::shared_ptr<const CustomVocabularyTerm> term;
    IndexRange words;
};
/// The best heard first, each place once. Words that the model hears, too, were said beside a term, not
/// misheard for it.
std::vector<HeardTerm> termsHeardInPlaceOfWords(std::span<const TimedWord> words,
                                                const VocabularyRescorer& rescorer,
                                                const VocabularyRescorer::Comparison& comparison);

} // namespace vantor::Rescoring
