#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <vector>

namespace vantor::Rescoring {

/// A term that fits the audio better than the words it would replace.
struct PendingReplacement {
    std::optional<int> candidateID; ///< see CandidateEvidence; unset if nobody collects evidence
    CTCMatchCandidate candidate;
    CTCMatchResult result;
};
/// Selects the replacements to apply. No word is replaced twice, and a term that was said once isn't inserted
/// twice.
std::vector<PendingReplacement> arbitratePendingReplacements(std::vector<PendingReplacement> pending);

} // namespace vantor::Rescoring
