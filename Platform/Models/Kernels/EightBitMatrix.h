#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/IntegerSums.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace platform::network {

/// A constant matrix in the form that products read, with 8 bits per element or fewer. An element is an
/// integer from -127 to 127 times a scale, and every part of every row has its own scale. A shift, which is
/// added to all elements of a row, restores the sum that the row had before rounding. Otherwise products
/// would accumulate the error, because most numbers are positive after an activation.
///
/// A few columns may be much larger or smaller than the rest, and small elements would then be rounded to 0.
/// Such columns are divided by a factor, and the other side of the product is multiplied by it instead.
///
/// If no row has more than 16 different elements, each takes 4 bits: its index in the row's table. Of a
/// matrix that is almost entirely 0, only the other elements are stored.
class EightBitMatrix {
public:
    /// Writes the elements of a row to `to`. Called by several threads.
    using ReadRow = std::function<void(std::int64_t row, float* to)>;
    EightBitMatrix(std::int64_t rows, std::int64_t depth, const ReadRow& readRow);

    std::int64_t rows() const { return rows_; }
    std::int64_t depth() const { return depth_; } ///< elements in a row

    /// Elements from `first` on, in row-major order, in single precision.
    void read(std::int64_t first, std::int64_t count, float* to) const;

    /// All elements that aren't 0, row by row.
    struct Elements {
        std::vector<std::uint32_t> starts; ///< the start of each row, and the end of the last
        std::vector<std::uint16_t> columns;
        std::vector<Float16> values;
    };
    /// Whether only `elements` are stored.
    bool isSparse() const { return !elements_.starts.empty(); }
    const Elements& elements() const { return elements_; }

    /// The longer a part, the coarser the rounding, which depends on its largest element. The shorter, the
    /// more time scaling takes.
    static constexpr std::int64_t longestPart = IntegerUnit::maxRowBytes;
    std::int64_t parts() const { return parts_; }         ///< of a row
    std::int64_t partDepth() const { return partDepth_; } ///< a multiple of 64, padded with zeros
    /// The integers in a part of a row: in place or, if they have to be looked up in a table, in `buffer`. A
    /// few rows of zeros follow the last row.
    const std::int8_t* numbers(std::int64_t part, std::int64_t row, std::int8_t* buffer) const {
        const std::int8_t* const held = numbers_.get() + (part * paddedRows_ + row) * partBytes_;
        if (tables_.empty()) return held;
        lookUp(held, row, buffer);
        return buffer;
    }
    /// All parts of four rows for products with a vector.
    IntegerUnit::Rows fourRows(std::int64_t first) const;
    const float* shifts() const { return shifts_.data(); } ///< one per row
    /// A single element without its column's factor.
    float element(std::int64_t row, std::int64_t column) const;
    /// One per row.
    const float* scales(std::int64_t part) const { return scales_.data() + part * paddedRows_; }
    /// The sum of the integers times their scale, one per row.
    const float* sums(std::int64_t part) const { return sums_.data() + part * paddedRows_; }
    /// One per column; empty if all are 1.
    const std::vector<float>& factors() const { return factors_; }

private:
    void findFactors(const std::vector<float>& sizes);
    bool storeSparse(const ReadRow& readRow);
    bool storeIntegers(const ReadRow& readRow, bool haveTables);
    void quantizeRow(std::int64_t row, const float* elements);
    void findShift(std::int64_t row, const float* elements);
    bool tabulateRow(std::int64_t row, const float* elements);
    void lookUp(const std::int8_t* indices, std::int64_t row, std::int8_t* to) const;

    static constexpr std::int64_t paddingRows = 8;
    static constexpr std::int64_t tableSize = 16;

    std::int64_t rows_, depth_, parts_, partDepth_, partBytes_ = 0, paddedRows_;
    std::shared_ptr<std::int8_t> numbers_;
    std::vector<std::int8_t> tables_; ///< one per row, or empty
    std::vector<float> scales_, sums_, shifts_, factors_;
    Elements elements_;
};

} // namespace platform::network
