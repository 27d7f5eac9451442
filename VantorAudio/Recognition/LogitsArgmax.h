#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <string>
#include <vector>

/// Reads the scores (logits) that a model gives to each token of its vocabulary. They are an array
/// [1, frames, tokens]. Throws platform::MLModelError for an array with another number of dimensions.
namespace vantor::LogitsArgmax {

/// Returns the best token of each of the first `frames` frames, or of all if there are fewer. Among equally
/// good tokens, the lowest id wins.
std::vector<int> argmaxPerFrame(const platform::MLMultiArray& logits, std::int64_t frames);
/// Returns the scores of the first `count` frames, or of all if there are fewer.
std::vector<std::vector<float>> leadingRows(const platform::MLMultiArray& logits, std::int64_t count);
/// Logs a warning if some of the first `frames` frames contain NaN. If all do, throws ASRError
/// `processingFailed` with the network's name.
void throwIfAllNaN(const platform::MLMultiArray& logits, std::int64_t frames, const std::string& network);

} // namespace vantor::LogitsArgmax
