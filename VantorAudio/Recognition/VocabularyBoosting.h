#pragma once

#include "VantorAudio/Recognition/ASRResult.h"

#include <functional>
#include <optional>
#include <span>

namespace vantor {

/// Replaces misheard words with terms of the user's vocabulary. Gets the transcription of the samples, with
/// token times from their start, and returns the corrected one; empty if the vocabulary doesn't apply. Throws
/// only platform::CancellationError.
using VocabularyBoosting =
    std::function<std::optional<ASRResult>(const ASRResult& recognized, std::span<const float> samples)>;

} // namespace vantor
