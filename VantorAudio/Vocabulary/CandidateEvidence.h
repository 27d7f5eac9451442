#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace vantor::Rescoring {

/// Keeps what is known about each proposal, for callers that ask.
class CandidateEvidenceCollector {
public:
    CandidateEvidenceCollector(std::string baseText, std::span<const TimedWord> words);

    /// Returns the proposal's number.
    int record(const CTCMatchCandidate& candidate, const CTCMatchResult& result);
    /// Those that have won the comparison, but aren't among these, had to give way to others.
    void reconcile(const std::set<int>& appliedCandidateIDs);
    CandidateEvidenceOutput output() && { return std::move(output_); }

private:
    std::optional<IndexRange> textRange(IndexRange words, const std::string& phrase) const;

    CandidateEvidenceOutput output_;
    std::vector<std::optional<IndexRange>> baseWordUTF8Ranges_;
};

} // namespace vantor::Rescoring
