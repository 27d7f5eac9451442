#include "VantorAudio/Recognition/EncoderFrameView.h"

#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

namespace vantor {

EncoderFrameView::EncoderFrameView(platform::MLMultiArray output, std::int64_t validLength,
                                   std::int64_t expectedHiddenSize)
    : array_(std::move(output)), hiddenSize_(expectedHiddenSize) {
    const auto fail = [](const std::string& message) { throw ASRError::processingFailed(message); };
    const auto &shape = array_.shape(), &strides = array_.strides();
    if (shape.size() != 3) fail(fmt::format("Invalid encoder output shape: {}", shape));
    if (shape[0] != 1) fail(fmt::format("Unsupported batch dimension: {}", shape[0]));
    if (shape[1] != hiddenSize_ && shape[2] != hiddenSize_)
        fail(fmt::format("Encoder hidden size mismatch: {}, expected {}", shape, hiddenSize_));
    const bool isTimeLast = shape[1] == hiddenSize_;
    const std::size_t hiddenAxis = isTimeLast ? 1 : 2, timeAxis = isTimeLast ? 2 : 1;
    count_ = std::min(shape[timeAxis], validLength);
    if (count_ < 1) fail("Encoder output has no frames");
    if (array_.dataType() != platform::MLMultiArrayDataType::float32)
        fail(fmt::format("Unsupported encoder output type: {}", int(array_.dataType())));
    timeStride_ = strides[timeAxis];
    hiddenStride_ = strides[hiddenAxis];
    if (timeStride_ < 0 || hiddenStride_ < 0)
        fail(fmt::format("Negative encoder output strides: {}", strides));
    if (hiddenStride_ == 0) fail("Invalid hidden stride: 0");
    first_ = array_.data<float>();
}

void EncoderFrameView::copyFrame(std::int64_t index, float* to, std::int64_t stride) const {
    if (index < 0 || index >= count_)
        throw ASRError::processingFailed(fmt::format("Encoder frame index out of range: {}", index));
    const float* from = first_ + index * timeStride_;
    if (hiddenStride_ == 1 && stride == 1)
        std::copy_n(from, hiddenSize_, to);
    else
        for (std::int64_t i = 0; i < hiddenSize_; ++i) to[i * stride] = from[i * hiddenStride_];
}

} // namespace vantor
