#include "Platform/Models/Kernels/StridedCopy.h"

#include "Platform/Models/Kernels/Parallel.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <xmmintrin.h>

namespace platform::network {
namespace {

constexpr std::int64_t tileSize = 16; ///< the rows and columns of a tile

/// Transposes a tile of a matrix. The elements of a column are adjacent in the source, and those of a row in
/// the destination.
void transposeTile(const AnyElement* from, std::int64_t fromStep, AnyElement* to, std::int64_t toStep,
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
            // Merges this dimension with the one around it if a single loop can cover both: their elements
            // must be evenly spaced, in the source and in the destination.
            Dimension& last = outer_.back();
            if (last.fromStep == fromSteps[i] * sizes[i] && last.toStep == toSteps[i] * sizes[i]) {
                last = {last.size * sizes[i], fromSteps[i], toSteps[i]};
                continue;
            }
        }
        outer_.push_back({sizes[i], fromSteps[i], toSteps[i]});
    }
    // The innermost loop has the smallest step in the destination, and the loop around it the smallest one in
    // the source. So neighbours are written and read soon after each other, while they are in the cache.
    const auto takeSmallest = [&](std::int64_t Dimension::*step) {
        const auto least = std::ranges::min_element(
            outer_, {}, [&](const Dimension& dimension) { return std::abs(dimension.*step); });
        if (least == outer_.end()) return Dimension{};
        const Dimension taken = *least;
        outer_.erase(least);
        return taken;
    };
    columns_ = takeSmallest(&Dimension::toStep);
    // A contiguous row is copied at once. Otherwise, several rows are copied together, because elements that
    // are close to each other in the source may belong to different rows.
    const bool isRowContiguous = columns_.fromStep == 1 && columns_.toStep == 1;
    if (!isRowContiguous) rows_ = takeSmallest(&Dimension::fromStep);
}

void StridedCopy::run(const AnyElement* from, AnyElement* to) const {
    if (isEmpty_) return;
    const bool isContiguous = (columns_.fromStep == 1 && columns_.toStep == 1) || columns_.size == 1;
    if (isContiguous && outer_.empty()) {
        parallelFor(columns_.size, Cost{1}, [&](std::int64_t first, std::int64_t last) {
            std::memcpy(to + first, from + first, static_cast<std::size_t>(last - first) * sizeof *to);
        });
        return;
    }

    // Each matrix of rows and columns is divided into bands of up to 16 rows, and each thread copies some of
    // the bands.
    const std::int64_t bandsPerMatrix = (rows_.size + tileSize - 1) / tileSize;
    std::int64_t bands = bandsPerMatrix;
    for (const Dimension& dimension : outer_) bands *= dimension.size;
    const Cost elementCost = isContiguous ? 1 : 2,
               bandCost = std::min(rows_.size, tileSize) * columns_.size * elementCost;
    parallelFor(bands, bandCost, [&](std::int64_t first, std::int64_t last) {
        for (std::int64_t band = first; band < last; ++band) {
            // Finds the matrix in the source and in the destination.
            const AnyElement* read = from;
            AnyElement* write = to;
            std::int64_t rest = band / bandsPerMatrix;
            for (auto dimension = outer_.rbegin(); dimension != outer_.rend(); ++dimension) {
                const std::int64_t index = rest % dimension->size;
                rest /= dimension->size;
                read += index * dimension->fromStep;
                write += index * dimension->toStep;
            }
            if (isContiguous) { // the constructor has then left `rows_` with a single row
                std::memcpy(write, read, static_cast<std::size_t>(columns_.size) * sizeof *to);
                continue;
            }
            const std::int64_t firstRow = band % bandsPerMatrix * tileSize,
                               lastRow = std::min(rows_.size, firstRow + tileSize);
            for (std::int64_t firstColumn = 0; firstColumn < columns_.size; firstColumn += tileSize) {
                const std::int64_t lastColumn = std::min(columns_.size, firstColumn + tileSize);
                if (rows_.fromStep == 1 && columns_.toStep == 1) {
                    transposeTile(read + firstColumn * columns_.fromStep + firstRow, columns_.fromStep,
                                  write + firstRow * rows_.toStep + firstColumn, rows_.toStep,
                                  lastRow - firstRow, lastColumn - firstColumn);
                    continue;
                }
                for (std::int64_t row = firstRow; row < lastRow; ++row) {
                    const AnyElement* const in = read + row * rows_.fromStep;
                    AnyElement* const out = write + row * rows_.toStep;
                    for (std::int64_t i = firstColumn; i < lastColumn; ++i)
                        out[i * columns_.toStep] = in[i * columns_.fromStep];
                }
            }
        }
    });
}

} // namespace platform::network
