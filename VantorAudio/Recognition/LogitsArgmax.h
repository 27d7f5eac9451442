#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <string>
#include <vector>

/// Reads the scores that a model gives each token of its vocabulary, [1, frames, tokens], in place. Throws
/// platform::MLModelError for an array of another rank.
namespace vantor::LogitsArgmax {

/// The best token of each of the first `frames` frames, or of all there are; the lowest id of equally good
/// ones.
std::vector<int> argmaxPerFrame(const platform::MLMultiArray& logits, std::int64_t frames);
/// The scores of the first `count` frames, or of all there are.
std::vector<std::vector<float>> leadingRows(const platform::MLMultiArray& logits, std::int64_t count);
/// Warns when some of the first `frames` frames hold no numbers. Throws ASRError `processingFailed`, with the
/// network's name, when none does.
void requireNumbers(const platform::MLMultiArray& logits, std::int64_t frames, const std::string& network);

} // namespace vantor::LogitsArgmax
