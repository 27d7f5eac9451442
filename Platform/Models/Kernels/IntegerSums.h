#pragma once

#include <cstdint>

namespace platform::network {

/// Sums of products of small whole numbers, which newer processors work out several times as quickly as those
/// of fractions.
///
/// Numbers are read four bytes at a time: four of 8 bits or two of 16 bits, signed but for the 8-bit ones of
/// the columns. Whoever calls sees to it that no sum leaves 32 bits.
struct IntegerUnit {
    static constexpr std::int64_t tileRows = 6, tileColumns = 64;
    static constexpr std::int64_t mostBytes = 320; ///< of a row that `addBytes` takes at once

    /// What whole numbers stand for: row · column is ofRows · ofColumns · (the sum of their products) +
    /// rowSums · offsets.
    struct Scales {
        const float *ofRows, *rowSums;    ///< one a row
        const float *ofColumns, *offsets; ///< one a column
    };
    /// results[row][column] += rows[row] · column, for a whole tile. `columns` holds four bytes of every
    /// column, then the next four.
    void (*addBytes)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                     const Scales& scales, float* results);
    /// sums[row][column] = rows[row] · column, without scales.
    void (*shorts)(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                   std::int32_t* sums);

    /// Four rows of 8 bits, in parts with a scale each, by a vector of 16 bits without sign, whose high and
    /// low bytes lie apart: result[row] = sum over the parts of scale · (256 · (row · high) + row · low).
    /// Numbers of a row with a table are their places in it.
    struct Rows {
        const std::int8_t* numbers;       ///< of the first row; those of the next one lie behind
        std::int64_t rowBytes, partBytes; ///< from row to row, and from part to part
        const std::int8_t* tables;        ///< 16 numbers a row, with 48 bytes to spare behind them, or null
        const float* scales;              ///< one a row
        std::int64_t partScales;          ///< from part to part
        std::int64_t parts;
    };
    struct Vector {
        const std::uint8_t *high, *low;
        std::int64_t partDepth; ///< a multiple of 64
        const float* scales;    ///< one a part
    };
    void (*vector)(const Rows& rows, const Vector& vector, float* result);

    /// The numbers at `count` places, a multiple of 64, of a table like those of `Rows`.
    void (*lookUp)(const std::int8_t* places, const std::int8_t* table, std::int64_t count, std::int8_t* to);
};

/// The greatest size of an element: whole numbers are made to fit it.
float greatestSize(const float* x, std::int64_t count);
float sumOf(const float* x, std::int64_t count);

/// Null on processors that are no quicker with whole numbers, and while integers aren't used.
const IntegerUnit* integerUnit();
/// To be called while no model runs; those that are loaded already may go on with them.
void useIntegers(bool areUsed);

} // namespace platform::network
