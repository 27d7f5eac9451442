#pragma once

#include <cstdint>

namespace platform::network {

/// Functions that multiply rows of small integers by columns, for a certain generation of processors. Newer
/// processors do that several times as fast as with floating-point numbers.
///
/// Numbers are passed in groups of 32 bits: four numbers of 8 bits or two of 16 bits. All numbers are signed,
/// except the 8-bit numbers of columns. The caller must ensure that no sum exceeds 32 bits.
struct IntegerFunctions {
    /// The size of a tile, the part of a product that one call computes. Its sums just fit into the registers
    /// of the newest processors.
    static constexpr std::int64_t tileRows = 6, tileColumns = 64;
    /// The longest row for `addByteProducts`. This limit is a compromise, see
    /// `EightBitMatrix::maxPartLength`.
    static constexpr std::int64_t maxRowBytes = 320;

    /// The numbers that convert a sum of integers to the actual product of a row and a column. The actual
    /// elements are rowScale · integer in a row, and columnScale · integer + offset in a column. So the
    /// product is
    ///
    ///     rowScale · columnScale · (sum of the integers' products) + offset · (sum of the row's elements).
    struct Scales {
        const float *rowScales, *rowSums;    ///< one per row; sums of its actual elements
        const float *columnScales, *offsets; ///< one per column
    };
    /// Multiplies 8-bit numbers and adds the products to a tile: results[row][column] += rows[row] · column.
    /// Rows and columns have `steps` groups of four numbers. `columns` holds the first group of every column,
    /// then the second group of every column, and so on.
    void (*addByteProducts)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                            const Scales& scales, float* results);
    /// Does the same with groups of two 16-bit numbers, but without scales, and overwrites the sums.
    void (*multiplyShorts)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                           std::int32_t* sums);

    /// Four rows of 8-bit numbers. They are divided into parts, and each part of each row has its own scale.
    /// If there are tables, `numbers` holds indices of 4 bits instead: two in each byte, see `lookUp`.
    struct Rows {
        const std::int8_t* numbers;     ///< those of the first row; the other three rows follow
        std::int64_t rowStep, partStep; ///< in bytes, from row to row and from part to part
        /// A table of 16 bytes for each row, or null. Each table is read together with the next 48 bytes,
        /// which must exist even after the last one.
        const std::int8_t* tables;
        const float* scales;    ///< those of the first part, one per row
        std::int64_t scaleStep; ///< from the scales of one part to those of the next
        std::int64_t parts;
    };
    /// A vector of unsigned 16-bit numbers, whose high and low bytes are stored separately.
    struct Vector {
        const std::uint8_t *high, *low;
        std::int64_t partLength; ///< numbers in a part, a multiple of 64
        const float* scales;     ///< one per part
    };
    /// Multiplies four rows by a vector. The product of each part is 256 · (row · high) + row · low, times
    /// both scales. The products of all parts are added up.
    void (*multiplyVector)(const Rows& rows, const Vector& vector, float* result);

    /// Replaces indices of 4 bits by the numbers in a table. `count` is a multiple of 64. Each 16 bytes hold
    /// the indices of 32 numbers: the low bits belong to the first 16 numbers, the high bits to the others.
    void (*lookUp)(const std::int8_t* indices, const std::int8_t* table, std::int64_t count, std::int8_t* to);
};

/// Returns the largest absolute value. When numbers are converted to integers, their scale depends on it.
float greatestMagnitude(const float* x, std::int64_t count);
float sumOf(const float* x, std::int64_t count);

/// Returns the functions for this processor. Returns null if floating-point numbers are as fast on it, or
/// after `enableIntegerFunctions(false)`.
const IntegerFunctions* integerFunctions();
/// Lets tests do without the functions. Call it only while no model is running. Models that are already
/// loaded may keep using them.
void enableIntegerFunctions(bool areEnabled);

} // namespace platform::network
