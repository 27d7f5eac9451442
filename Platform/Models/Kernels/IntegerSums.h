#pragma once

#include <cstdint>

namespace platform::network {

/// Functions that add up products of small integers. Newer processors do that several times as fast as with
/// floating-point numbers.
///
/// Rows and columns are passed as 32-bit integers, each of which holds four numbers of 8 bits or two of 16
/// bits. All numbers are signed, except the 8-bit numbers of columns. The caller must ensure that no sum
/// exceeds 32 bits.
struct IntegerFunctions {
    /// The size of a tile, the part of a product that one call computes.
    static constexpr std::int64_t tileRows = 6, tileColumns = 64;
    static constexpr std::int64_t maxRowBytes = 320; ///< the longest row for `addByteProducts`

    /// The numbers that convert integer sums to the actual products: row · column = ofRows · ofColumns ·
    /// (integer sum) + rowSums · offsets.
    struct Scales {
        const float *ofRows, *rowSums;    ///< one per row
        const float *ofColumns, *offsets; ///< one per column
    };
    /// Adds the products of 8-bit numbers to a tile: results[row][column] += rows[row] · column. Rows and
    /// columns have `steps` 32-bit integers each. `columns` holds the first integer of every column, then the
    /// second of every column, and so on.
    void (*addByteProducts)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                            const Scales& scales, float* results);
    /// Multiplies 16-bit rows and columns without scales: sums[row][column] = rows[row] · column.
    void (*multiplyShorts)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                           std::int32_t* sums);

    /// Four rows of 8-bit numbers, divided into parts with a scale each. If there are tables, the numbers of
    /// a row are indices into its table.
    struct Rows {
        const std::int8_t* numbers;       ///< those of the first row; the other three rows follow
        std::int64_t rowBytes, partBytes; ///< bytes from row to row, and from part to part
        /// 16 numbers per row, or null. 64 bytes are read at once, so 48 more must follow the last table.
        const std::int8_t* tables;
        const float* scales;        ///< one per row
        std::int64_t partScaleStep; ///< scales from part to part
        std::int64_t parts;
    };
    /// A vector of unsigned 16-bit numbers, whose high and low bytes are stored separately.
    struct Vector {
        const std::uint8_t *high, *low;
        std::int64_t partDepth; ///< a multiple of 64
        const float* scales;    ///< one per part
    };
    /// Multiplies four rows by a vector. The product of each part is 256 · (row · high) + row · low, times
    /// both scales. The products of all parts are added up.
    void (*multiplyVector)(const Rows& rows, const Vector& vector, float* result);

    /// Writes `count` numbers of a row that is stored as indices into its table, see `Rows`. `count` is a
    /// multiple of 64.
    void (*lookUp)(const std::int8_t* indices, const std::int8_t* table, std::int64_t count, std::int8_t* to);
};

/// Returns the largest absolute value, which determines the scale of integers.
float greatestMagnitude(const float* x, std::int64_t count);
float sumOf(const float* x, std::int64_t count);

/// Returns the functions for this processor. Returns null if integers aren't faster on it, or while they are
/// switched off.
const IntegerFunctions* integerFunctions();
/// Switches the use of integers on or off, for tests. Call it only while no model is running. Models that are
/// already loaded may keep using them.
void enableIntegerFunctions(bool areUsed);

} // namespace platform::network
