#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>

namespace vantor {

/// Reads single frames from an encoder's output, an array of 32-bit floats. Its shape may be
/// [1, hidden, time] or [1, time, hidden], where `hidden` is the number of values in a frame. Keeps the array
/// alive.
///
/// Throws ASRError `processingFailed` for an unsuitable array or index.
class EncoderFrameView {
public:
    /// Shows the first `validLength` frames, or all if there are fewer. Throws if there are none, or if a
    /// frame doesn't have `expectedHiddenSize` values.
    EncoderFrameView(platform::MLMultiArray encoderOutput, std::int64_t validLength,
                     std::int64_t expectedHiddenSize);

    std::int64_t hiddenSize() const { return hiddenSize_; }
    std::int64_t count() const { return count_; }

    /// Copies a frame to `destination`. Its values are written `destinationStride` positions apart.
    void copyFrame(std::int64_t index, float* destination, std::int64_t destinationStride = 1) const;

private:
    platform::MLMultiArray array_;
    const float* first_;
    std::int64_t hiddenSize_, count_;
    std::int64_t timeStride_, hiddenStride_;
};

} // namespace vantor
