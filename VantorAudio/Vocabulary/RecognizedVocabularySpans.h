#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <map>
#include <span>
#include <string>
#include <vector>

namespace vantor::Rescoring {

/// The words of a transcript that already match terms. Replacements around them must preserve them.
struct RecognizedVocabularySpans {
    std::vector<IndexRange> spans;                         ///< ranges of words, sorted and unique
    std::map<std::string, std::vector<IndexRange>> byTerm; ///< by the term's lexical form
};
RecognizedVocabularySpans recognizedVocabularySpans(std::span<const TimedWord> words,
                                                    std::span<const CustomVocabularyTerm> terms);

/// Whether a replacement preserves all terms that are already in the text.
bool preservesRecognizedSpans(const CTCMatchCandidate& candidate, const RecognizedVocabularySpans& recognized,
                              std::span<const TimedWord> words);

/// Where to search for a term: around its words, but not where the same term was spoken next to them.
struct SearchWindow {
    IndexRange frames;
    bool createsAdjacentDuplicate = false; ///< the term would appear twice in a row
    bool operator==(const SearchWindow&) const = default;
};
SearchWindow protectedSearchWindow(const CTCMatchCandidate& candidate, std::span<const TimedWord> words,
                                   const RecognizedVocabularySpans& recognized, double frameDuration,
                                   int frameCount, double marginSeconds);

/// Rounds towards zero, and clamps to a valid number of frames.
int wholeFrames(double frames);

} // namespace vantor::Rescoring
