#include "VantorAudio/Recognition/LogitsArgmax.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Models/MLModelError.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <algorithm>
#include <functional>
#include <span>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

/// Calls `visit` with the scores of each of the first `count` frames, as contiguous floats.
void forEachRow(const MLMultiArray& logits, std::int64_t count,
                const std::function<void(std::span<const float>)>& visit) {
    const auto &shape = logits.shape(), &strides = logits.strides();
    if (shape.size() != 3)
        throw platform::MLModelError(platform::MLModelError::Reason::invalidInput,
                                     "Scores must have three dimensions.");
    const std::int64_t width = shape[2];
    // Rows that aren't contiguous floats are copied and converted.
    const bool needsCopy = logits.dataType() != MLMultiArrayDataType::float32 || strides[2] != 1;
    MLMultiArray copy({1, 1, needsCopy ? width : 0}, MLMultiArrayDataType::float32);
    const std::size_t rowBytes = std::size_t(strides[1]) * platform::elementSize(logits.dataType());
    auto* start = static_cast<std::byte*>(logits.dataPointer());
    for (std::int64_t i = 0; i < std::min(shape[1], count); ++i, start += rowBytes) {
        const MLMultiArray row({logits.memory(), start}, {1, 1, width}, logits.dataType(), strides);
        if (needsCopy) copy.copyFrom(row);
        visit({(needsCopy ? copy : row).data<float>(), std::size_t(width)});
    }
}

} // namespace

std::vector<int> LogitsArgmax::argmaxPerFrame(const MLMultiArray& logits, std::int64_t frames) {
    std::vector<int> tokens;
    forEachRow(logits, frames,
               [&](std::span<const float> row) { tokens.push_back(int(platform::indexOfGreatest(row))); });
    return tokens;
}

std::vector<std::vector<float>> LogitsArgmax::leadingRows(const MLMultiArray& logits, std::int64_t count) {
    std::vector<std::vector<float>> rows;
    forEachRow(logits, count, [&](std::span<const float> row) { rows.emplace_back(row.begin(), row.end()); });
    return rows;
}

void LogitsArgmax::throwIfAllNaN(const MLMultiArray& logits, std::int64_t frames,
                                 const std::string& network) {
    NanCounter nanCounter;
    forEachRow(logits, frames, [&](std::span<const float> row) { nanCounter.check(row); });
    nanCounter.throwIfAllNaN(network, "frames", AppLogger("ASR"), ASRError::processingFailed);
}

} // namespace vantor
