#include "Platform/Models/Kernels/EightBitMatrix.h"

#include "Platform/Models/Kernels/IntegerSums.h"
#include "Platform/Models/Kernels/Memory.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"

#include <algorithm>
#include <cmath>

namespace platform::network {
namespace {

/// Returns the sum of the numbers.
LAVENA_VECTORIZED std::int32_t toBytes(const float* x, float factor, std::int8_t* to, std::int64_t count) {
    std::int32_t sum = 0;
#pragma omp simd reduction(+ : sum)
    for (std::int64_t i = 0; i < count; ++i) {
        const float exact = x[i] * factor;
        const std::int32_t number = nearest(exact > -127 ? exact < 127 ? exact : 127 : -127);
        to[i] = static_cast<std::int8_t>(number);
        sum += number;
    }
    return sum;
}

LAVENA_VECTORIZED void scaled(const std::int8_t* numbers, float scale, float* to, std::int64_t count) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = static_cast<float>(numbers[i]) * scale;
}

} // namespace

EightBitMatrix::EightBitMatrix(std::int64_t rows, std::int64_t depth, const ReadRow& readRow)
    : rows_(rows), depth_(depth) {
    constexpr std::int64_t alignment = 64;
    // The fewer numbers a product adds up, the less their errors cancel out: narrow matrices get finer steps.
    parts_ = std::max((depth + longestPart - 1) / longestPart, std::min<std::int64_t>(4, depth / alignment));
    parts_ = std::max<std::int64_t>(parts_, 1);
    partDepth_ = ((depth + parts_ - 1) / parts_ + alignment - 1) / alignment * alignment;
    parts_ = (depth + partDepth_ - 1) / partDepth_;
    roomyRows_ = rows + spareRows;
    const auto parts = static_cast<std::size_t>(roomyRows_ * parts_);
    numbers_ = std::static_pointer_cast<std::int8_t>(allocate(parts * static_cast<std::size_t>(partDepth_)));
    for (std::int64_t part = 0; part < parts_; ++part)
        std::fill_n(numbers_.get() + (part * roomyRows_ + rows) * partDepth_, spareRows * partDepth_,
                    std::int8_t{0});
    scales_.resize(parts);
    sums_.resize(parts);
    findFactors(readRow);
    parallelFor(rows, 8 * depth, [&](std::int64_t first, std::int64_t last) {
        thread_local ThreadMemory memory;
        float* const elements = memory.floats(depth);
        for (std::int64_t row = first; row < last; ++row) {
            readRow(row, elements);
            convertRow(row, elements);
        }
    });
}

void EightBitMatrix::findFactors(const ReadRow& readRow) {
    // Some of the rows tell how large a column is.
    constexpr std::int64_t most = 64;
    const std::int64_t samples = std::min(rows_, most);
    std::vector<float> row(static_cast<std::size_t>(depth_)), sizes(row.size(), 0);
    for (std::int64_t i = 0; i < samples; ++i) {
        readRow(i * rows_ / samples, row.data());
        for (std::size_t column = 0; column < row.size(); ++column) sizes[column] += std::fabs(row[column]);
    }
    std::vector<float> sorted = sizes;
    const auto middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
    std::nth_element(sorted.begin(), middle, sorted.end());
    constexpr float uneven = 4;
    for (float& size : sizes) {
        size /= *middle;
        if (!(size < 1 / uneven || size > uneven) || size == 0 || !std::isfinite(size)) size = 1;
    }
    if (std::any_of(sizes.begin(), sizes.end(), [](float factor) { return factor != 1; }))
        factors_ = std::move(sizes);
}

void EightBitMatrix::convertRow(std::int64_t row, const float* elements) {
    thread_local ThreadMemory memory;
    if (!factors_.empty()) {
        float* const even = memory.floats(depth_);
        for (std::int64_t i = 0; i < depth_; ++i)
            even[i] = elements[i] / factors_[static_cast<std::size_t>(i)];
        elements = even;
    }
    for (std::int64_t part = 0; part < parts_; ++part) {
        const std::int64_t first = part * partDepth_, count = std::min(partDepth_, depth_ - first);
        const std::int64_t place = part * roomyRows_ + row;
        std::int8_t* const numbers = numbers_.get() + place * partDepth_;
        const float scale = greatestSize(elements + first, count) / 127;
        // What is no number, or too small or large for one over it, has no place in 8 bits.
        const bool isSound = scale > 1e-36f && std::isfinite(scale);
        std::int32_t sum = 0;
        if (isSound) sum = toBytes(elements + first, 1 / scale, numbers, count);
        std::fill(numbers + (isSound ? count : 0), numbers + partDepth_, std::int8_t{0});
        scales_[static_cast<std::size_t>(place)] = isSound ? scale : 0;
        sums_[static_cast<std::size_t>(place)] = isSound ? static_cast<float>(sum) * scale : 0;
    }
}

void EightBitMatrix::read(std::int64_t first, std::int64_t count, float* to) const {
    while (count > 0) {
        const std::int64_t row = first / depth_, column = first % depth_, part = column / partDepth_;
        const std::int64_t here = std::min({count, (part + 1) * partDepth_ - column, depth_ - column});
        scaled(numbers(part, row) + column % partDepth_, scales(part)[row], to, here);
        if (!factors_.empty())
            for (std::int64_t i = 0; i < here; ++i) to[i] *= factors_[static_cast<std::size_t>(column + i)];
        first += here;
        count -= here;
        to += here;
    }
}

} // namespace platform::network
