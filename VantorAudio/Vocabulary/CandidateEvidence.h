#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace vantor::Rescoring {

/// Collects the scores and other evidence about each proposed replacement, for callers that ask for it. A
/// proposal's term is compared with the transcript's words: which fits the audio better?
class CandidateEvidenceCollector {
public:
    CandidateEvidenceCollector(std::string baseText, std::span<const TimedWord> words);

    /// Adds a proposed replacement (a candidate), and returns its id.
    int record(const CTCMatchCandidate& candidate, const CTCMatchResult& result);
    /// Marks proposals as superseded if they won their comparison, but aren't among the applied ones.
    void markSupersededExcept(const std::set<int>& appliedCandidateIDs);
    CandidateEvidenceOutput output() && { return std::move(output_); }

private:
    /// Returns the byte range of some words in the text, or nothing if the text doesn't have `phrase` there.
    std::optional<IndexRange> findInText(IndexRange words, const std::string& phrase) const;

    CandidateEvidenceOutput output_;
    std::vector<std::optional<IndexRange>> baseWordUTF8Ranges_;
};

} // namespace vantor::Rescoring
