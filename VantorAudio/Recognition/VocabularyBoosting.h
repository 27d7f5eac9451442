#pragma once

#include "VantorAudio/Recognition/ASRResult.h"

#include <functional>
#include <optional>
#include <span>

namespace vantor {

/// Puts terms of the user's vocabulary in the place of what was misheard for them. It gets what was heard of
/// the samples, with token times from their start, and returns it as it should read; nothing when the
/// vocabulary has no say. Throws only platform::CancellationError.
using VocabularyBoosting =
    std::function<std::optional<ASRResult>(const ASRResult& heard, std::span<const float> samples)>;

} // namespace vantor
