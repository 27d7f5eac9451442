#pragma once

#include "Auralex/Models/WhisperError.h"
#include "Platform/Models/MLMultiArray.h"

#include <span>

namespace auralex {

/// Returns the logits, which are the model's scores for the next token, by token id. Throws if the array has
/// gaps in memory or isn't in half precision.
inline std::span<platform::Float16> scoresOf(const platform::MLMultiArray& logits) {
    if (!logits.isContiguous())
        throw WhisperError(WhisperError::Case::decodingLogitsFailed, "The logits are not contiguous");
    return {logits.data<platform::Float16>(), static_cast<std::size_t>(logits.count())};
}

} // namespace auralex
