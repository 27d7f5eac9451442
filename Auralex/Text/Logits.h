#pragma once

#include "Auralex/Models/WhisperError.h"
#include "Platform/Models/MLMultiArray.h"

#include <span>

namespace auralex {

/// Returns the logits, which are the model's scores for the next token, by token id. Throws unless they are
/// in half precision and contiguous in memory.
inline std::span<platform::Float16> scoresOf(const platform::MLMultiArray& logits) {
    if (!logits.isContiguous())
        throw WhisperError(WhisperError::Case::decodingLogitsFailed, "The logits have gaps");
    return {logits.data<platform::Float16>(), static_cast<std::size_t>(logits.count())};
}

} // namespace auralex
