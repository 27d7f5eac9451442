#pragma once

#include "VantorAudio/Recognition/ASRResult.h"

#include <functional>
#include <optional>
#include <span>

namespace vantor {

/// A function that replaces misheard words with terms of the user's vocabulary. Gets samples and their
/// transcription, with times from the first sample.
///
/// Returns the corrected transcription, or nothing if no term was found or the search failed. Throws only
/// platform::CancellationError.
using VocabularyBoosting =
    std::function<std::optional<ASRResult>(const ASRResult& recognized, std::span<const float> samples)>;

} // namespace vantor
