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
    std::map<std::string, std::vector<IndexRange>> byTerm; ///< by the term's lexical form
};
RecognizedVocabularySpans recognizedVocabularySpans(std::span<const TimedWord> words,
                                                    std::span<const CustomVocabularyTerm> terms);

/// Returns whether a replacement preserves all terms that are already in the text.
bool preservesRecognizedSpans(const CTCMatchCandidate& candidate, const RecognizedVocabularySpans& recognized,
                              std::span<const TimedWord> words);

/// Where to search the audio for a term: around the words to replace. If the same term is already written
/// next to them, the window excludes its sound.
struct SearchWindow {
    IndexRange frames;
    bool createsAdjacentDuplicate = false; ///< the term would appear twice in a row
    bool operator==(const SearchWindow&) const = default;
};
SearchWindow protectedSearchWindow(const CTCMatchCandidate& candidate, std::span<const TimedWord> words,
                                   const RecognizedVocabularySpans& recognized, double frameDuration,
                                   int frameCount, double marginSeconds);

/// Converts a number of frames to an integer. Rounds towards zero, and limits the result to a billion either
/// way. Returns 0 for NaN.
int wholeFrames(double frames);

} // namespace vantor::Rescoring
