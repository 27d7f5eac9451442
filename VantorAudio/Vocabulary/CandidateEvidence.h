#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace vantor::Rescoring {

/// Collects the evidence about each proposal, for callers that ask for it.
class CandidateEvidenceCollector {
public:
    CandidateEvidenceCollector(std::string baseText, std::span<const TimedWord> words);

    /// Returns the proposal's id.
    int record(const CTCMatchCandidate& candidate, const CTCMatchResult& result);
    /// Marks proposals that won their comparison, but weren't applied, as superseded.
    void reconcile(const std::set<int>& appliedCandidateIDs);
    CandidateEvidenceOutput output() && { return std::move(output_); }

private:
    std::optional<IndexRange> textRange(IndexRange words, const std::string& phrase) const;

    CandidateEvidenceOutput output_;
    std::vector<std::optional<IndexRange>> baseWordUTF8Ranges_;
};

} // namespace vantor::Rescoring
