#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <map>
#include <span>
#include <string>
#include <vector>

namespace vantor::Rescoring {

/// The words of a transcript that already match terms. Replacements must not destroy them.
struct RecognizedVocabularySpans {
    std::vector<IndexRange> spans;                         ///< ranges of words, sorted and unique
    std::map<std::string, std::vector<IndexRange>> byTerm; ///< by the term's VocabularyText::matchKey
};
RecognizedVocabularySpans recognizedVocabularySpans(std::span<const TimedWord> words,
                                                    std::span<const CustomVocabularyTerm> terms);

/// Returns whether a replacement preserves all terms that are already in the text.
bool preservesRecognizedSpans(const CTCMatchCandidate& candidate, const RecognizedVocabularySpans& recognized,
                              std::span<const TimedWord> words);

/// The part of the audio in which a term must be heard to replace some words: the time of these words, with a
/// margin. The margin leaves out neighbouring words that already are the term, or a shorter term that is its
/// beginning or end. For example, if "Acme" is a term, "Acme Cloud" can replace "clout" in "Acme clout" only
/// if it is heard after the word "Acme". Otherwise, the text could become "Acme Acme Cloud".
struct SearchWindow {
    IndexRange frames;
    bool createsAdjacentDuplicate = false; ///< the replacement would repeat a word next to it
    bool operator==(const SearchWindow&) const = default;
};
SearchWindow protectedSearchWindow(const CTCMatchCandidate& candidate, std::span<const TimedWord> words,
                                   const RecognizedVocabularySpans& recognized, double frameDuration,
                                   int frameCount, double marginSeconds);

/// Converts a number of frames to an integer. Rounds towards zero, and returns 0 for NaN. Limits the result
/// to a billion either way, so that two results can be added without an overflow.
int wholeFrames(double frames);

} // namespace vantor::Rescoring
