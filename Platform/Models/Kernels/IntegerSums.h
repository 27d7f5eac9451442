#pragma once

#include <cstdint>

namespace platform::network {

/// Sums of products of small integers, which newer processors compute several times as fast as those of
/// floating-point numbers.
///
/// Numbers are read four bytes at a time: four of 8 bits or two of 16 bits. All are signed, except the 8-bit
/// numbers of the columns. The caller must ensure that no sum exceeds 32 bits.
struct IntegerUnit {
    static constexpr std::int64_t tileRows = 6, tileColumns = 64;
    static constexpr std::int64_t maxRowBytes = 320; ///< for one call of `addBytes`

    /// Converts integer sums to the actual products: row · column = ofRows · ofColumns · (integer sum) +
    /// rowSums · offsets.
    struct Scales {
        const float *ofRows, *rowSums;    ///< one per row
        const float *ofColumns, *offsets; ///< one per column
    };
    /// results[row][column] += rows[row] · column, for a whole tile. `columns` holds the first four bytes of
    /// every column, then the next four of each, and so on.
    void (*addBytes)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                     const Scales& scales, float* results);
    /// sums[row][column] = rows[row] · column, without scales.
    void (*multiplyShorts)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                           std::int32_t* sums);

    /// Multiplies four 8-bit rows, in parts with a scale each, by a vector of unsigned 16-bit numbers, whose
    /// high and low bytes are stored separately: result[row] = sum over the parts of scale · (256 · (row ·
    /// high) + row · low). If there are tables, the numbers of a row are indices into its table.
    struct Rows {
        const std::int8_t* numbers;       ///< of the first row; the next ones follow
        std::int64_t rowBytes, partBytes; ///< from row to row, and from part to part
        const std::int8_t* tables;        ///< 16 numbers per row, followed by 48 spare bytes; or null
        const float* scales;              ///< one per row
        std::int64_t partScales;          ///< from part to part
        std::int64_t parts;
    };
    struct Vector {
        const std::uint8_t *high, *low;
        std::int64_t partDepth; ///< a multiple of 64
        const float* scales;    ///< one per part
    };
    void (*vector)(const Rows& rows, const Vector& vector, float* result);

    /// Looks up `count` numbers, a multiple of 64, in a table like those of `Rows`.
    void (*lookUp)(const std::int8_t* indices, const std::int8_t* table, std::int64_t count, std::int8_t* to);
};

/// Returns the largest absolute value, which determines the scale of integers.
float greatestMagnitude(const float* x, std::int64_t count);
float sumOf(const float* x, std::int64_t count);

/// Null on processors that aren't faster with integers, and while integers are switched off.
const IntegerUnit* integerUnit();
/// Switches integers on or off. Call it only while no model is running; loaded models may keep using them.
void useIntegers(bool areUsed);

} // namespace platform::network
