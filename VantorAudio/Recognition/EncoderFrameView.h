#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>

namespace vantor {

/// A view of an encoder's output frames in either layout, [1, hidden, time] or [1, time, hidden], as 32-bit
/// floats. Keeps the array alive. Throws ASRError `processingFailed`.
class EncoderFrameView {
public:
    /// Shows at most `validLength` frames of `expectedHiddenSize` values each. There must be at least one.
    EncoderFrameView(platform::MLMultiArray encoderOutput, std::int64_t validLength,
                     std::int64_t expectedHiddenSize);

    std::int64_t hiddenSize() const { return hiddenSize_; }
    std::int64_t count() const { return count_; }

    /// Writes hiddenSize() values, `destinationStride` apart.
    void copyFrame(std::int64_t index, float* destination, std::int64_t destinationStride = 1) const;

private:
    platform::MLMultiArray array_;
    const float* first_;
    std::int64_t hiddenSize_, count_;
    std::int64_t timeStride_, hiddenStride_;
};

} // namespace vantor
