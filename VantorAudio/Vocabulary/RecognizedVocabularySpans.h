#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <map>
#include <span>
#include <string>
#include <vector>

namespace vantor::Rescoring {

/// The words of a transcript that already read as terms. What is right must outlive the mending around it.
struct RecognizedVocabularySpans {
    std::vector<IndexRange> spans;                         ///< of words, in their order, each once
    std::map<std::string, std::vector<IndexRange>> byTerm; ///< by the term's lexical form
};
RecognizedVocabularySpans recognizedVocabularySpans(std::span<const TimedWord> words,
                                                    std::span<const CustomVocabularyTerm> terms);

/// Whether a replacement leaves all terms in the text that are there.
bool preservesRecognizedSpans(const CTCMatchCandidate& candidate, const RecognizedVocabularySpans& recognized,
                              std::span<const TimedWord> words);

/// Where the term may be looked for: around its words, but not in the sound of the same term beside them.
struct SearchWindow {
    IndexRange frames;
    bool createsAdjacentDuplicate = false; ///< the term would stand beside itself
    bool operator==(const SearchWindow&) const = default;
};
SearchWindow protectedSearchWindow(const CTCMatchCandidate& candidate, std::span<const TimedWord> words,
                                   const RecognizedVocabularySpans& recognized, double frameDuration,
                                   int frameCount, double marginSeconds);

/// Towards zero, and within what frames can be counted.
int wholeFrames(double frames);

} // namespace vantor::Rescoring
