#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <vector>

namespace vantor::Rescoring {

/// A term that fits the audio better than the words it would replace.
struct PendingReplacement {
    std::optional<int> candidateID;
    CTCMatchCandidate candidate;
    CTCMatchResult result;
};
/// Selects the replacements to apply. No word is replaced twice. A term that was heard once is inserted once.
std::vector<PendingReplacement> arbitratePendingReplacements(std::vector<PendingReplacement> pending);

} // namespace vantor::Rescoring
