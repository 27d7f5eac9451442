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
/// Selects the replacements to apply. No two of them replace the same word, or insert the same term for the
/// same sound.
std::vector<PendingReplacement> arbitratePendingReplacements(std::vector<PendingReplacement> pending);

} // namespace vantor::Rescoring
