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
/// Selects replacements that don't share a word and don't insert a term twice for the same sound.
std::vector<PendingReplacement> arbitratePendingReplacements(std::vector<PendingReplacement> pending);

} // namespace vantor::Rescoring
