#include "Platform/Models/Kernels/StridedCopy.h"

#include "Platform/Models/Kernels/Parallel.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <xmmintrin.h>

namespace platform::network {
namespace {

constexpr std::int64_t tile = 16;

/// Transposes a tile of a matrix. `rows` adjacent elements are read and `columns` adjacent elements written
/// at a time.
void transposeTile(const std::int32_t* from, std::int64_t fromStep, std::int32_t* to, std::int64_t toStep,
                   std::int64_t rows, std::int64_t columns) {
    std::int64_t row = 0;
    for (; row + 4 <= rows; row += 4) {
        std::int64_t column = 0;
        for (; column + 4 <= columns; column += 4) {
            const auto* const in = reinterpret_cast<const float*>(from + column * fromStep + row);
            auto* const out = reinterpret_cast<float*>(to + row * toStep + column);
            __m128 a = _mm_loadu_ps(in), b = _mm_loadu_ps(in + fromStep), c = _mm_loadu_ps(in + 2 * fromStep),
                   d = _mm_loadu_ps(in + 3 * fromStep);
            _MM_TRANSPOSE4_PS(a, b, c, d);
            _mm_storeu_ps(out, a);
            _mm_storeu_ps(out + toStep, b);
            _mm_storeu_ps(out + 2 * toStep, c);
            _mm_storeu_ps(out + 3 * toStep, d);
        }
        for (; column < columns; ++column)
            for (std::int64_t i = row; i < row + 4; ++i)
                to[i * toStep + column] = from[column * fromStep + i];
    }
    for (; row < rows; ++row)
        for (std::int64_t column = 0; column < columns; ++column)
            to[row * toStep + column] = from[column * fromStep + row];
}

} // namespace

StridedCopy::StridedCopy(const Shape& sizes, const Shape& fromSteps, const Shape& toSteps) {
    isEmpty_ = std::ranges::count(sizes, 0) > 0;
    for (std::size_t i = 0; i < sizes.size(); ++i) {
        if (sizes[i] == 1) continue;
        if (!outer_.empty()) {
            Dimension& last = outer_.back();
            if (last.from == fromSteps[i] * sizes[i] && last.to == toSteps[i] * sizes[i]) {
                last = {last.size * sizes[i], fromSteps[i], toSteps[i]};
                continue;
            }
        }
        outer_.push_back({sizes[i], fromSteps[i], toSteps[i]});
    }
    // The innermost loop has the smallest step in the destination, the one around it the smallest step in the
    // source. So both write and read adjacent elements, which stay in the cache.
    const auto takeSmallestStep = [&](auto step) {
        const auto least = std::ranges::min_element(
            outer_, {}, [&](const Dimension& dimension) { return std::abs(step(dimension)); });
        if (least == outer_.end()) return Dimension{};
        const Dimension taken = *least;
        outer_.erase(least);
        return taken;
    };
    column_ = takeSmallestStep([](const Dimension& dimension) { return dimension.to; });
    if (column_.from != 1 || column_.to != 1)
        row_ = takeSmallestStep([](const Dimension& dimension) { return dimension.from; });
}

void StridedCopy::run(const std::int32_t* from, std::int32_t* to) const {
    if (isEmpty_) return;
    const bool isContiguous = (column_.from == 1 && column_.to == 1) || column_.size == 1;
    if (isContiguous && outer_.empty()) {
        parallelFor(column_.size, 1, [&](std::int64_t first, std::int64_t last) {
            std::memcpy(to + first, from + first, static_cast<std::size_t>(last - first) * sizeof *to);
        });
        return;
    }

    // The work is divided into lines: up to 16 rows of the two innermost loops, for each index of the outer
    // dimensions.
    const std::int64_t blocks = (row_.size + tile - 1) / tile;
    std::int64_t lines = blocks;
    for (const Dimension& dimension : outer_) lines *= dimension.size;
    const std::int64_t rows = std::min(row_.size, tile);
    parallelFor(lines, rows * column_.size * (isContiguous ? 1 : 2),
                [&](std::int64_t first, std::int64_t last) {
                    for (std::int64_t line = first; line < last; ++line) {
                        const std::int32_t* read = from;
                        std::int32_t* write = to;
                        std::int64_t rest = line / blocks;
                        for (auto dimension = outer_.rbegin(); dimension != outer_.rend(); ++dimension) {
                            const std::int64_t place = rest % dimension->size;
                            rest /= dimension->size;
                            read += place * dimension->from;
                            write += place * dimension->to;
                        }
                        if (isContiguous) {
                            std::memcpy(write, read, static_cast<std::size_t>(column_.size) * sizeof *to);
                            continue;
                        }
                        const std::int64_t firstRow = line % blocks * tile,
                                           lastRow = std::min(row_.size, firstRow + tile);
                        for (std::int64_t start = 0; start < column_.size; start += tile) {
                            const std::int64_t end = std::min(column_.size, start + tile);
                            if (row_.from == 1 && column_.to == 1) {
                                transposeTile(read + start * column_.from + firstRow, column_.from,
                                              write + firstRow * row_.to + start, row_.to, lastRow - firstRow,
                                              end - start);
                                continue;
                            }
                            for (std::int64_t row = firstRow; row < lastRow; ++row) {
                                const std::int32_t* const in = read + row * row_.from;
                                std::int32_t* const out = write + row * row_.to;
                                for (std::int64_t i = start; i < end; ++i)
                                    out[i * column_.to] = in[i * column_.from];
                            }
                        }
                    }
                });
}

} // namespace platform::network
