#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <vector>

namespace vantor::Rescoring {

/// A proposal that has won its comparison.
struct PendingReplacement {
    std::optional<int> candidateID;
    CTCMatchCandidate candidate;
    CTCMatchResult result;
};
/// Picks those that don't share a word, and don't put one thing that was heard into the text twice.
std::vector<PendingReplacement> arbitratePendingReplacements(std::vector<PendingReplacement> pending);

} // namespace vantor::Rescoring
