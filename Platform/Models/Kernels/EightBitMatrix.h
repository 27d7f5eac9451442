#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/IntegerSums.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace platform::network {

/// A constant matrix that takes 8 bits per element or fewer. Its rows are divided into parts, each with its
/// own scale. An element is an integer from -127 to 127, multiplied by the scale.
///
/// Rounding changes the sum of a row. These errors would add up in products, because most numbers are
/// positive after an activation. So a small number, the shift, is added to all elements of the row to restore
/// the sum.
///
/// A few columns may be much larger or smaller than the rest, and small elements would then be rounded to 0.
/// Such columns are divided by a factor, and the other side of the product is multiplied by it instead.
///
/// If no row has more than 16 different elements, each element usually takes 4 bits: its index in a table of
/// the row. If almost all elements are 0, only the others are stored.
class EightBitMatrix {
public:
    /// Writes the elements of a row to `to`. Several threads call it at once.
    using ReadRow = std::function<void(std::int64_t row, float* to)>;
    EightBitMatrix(std::int64_t rows, std::int64_t depth, const ReadRow& readRow);

    std::int64_t rows() const { return rows_; }
    std::int64_t depth() const { return depth_; } ///< elements in a row

    /// Writes `count` elements to `to` in single precision, in row-major order from index `first` on.
    void read(std::int64_t first, std::int64_t count, float* to) const;

    /// The elements that aren't 0, row by row.
    struct Elements {
        std::vector<std::uint32_t> starts; ///< index of each row's first element, then the total
        std::vector<std::uint16_t> columns;
        std::vector<Float16> values;
    };
    /// Whether only the elements that aren't 0 are stored. The matrix then has no integers, scales or shifts.
    bool isSparse() const { return !elements_.starts.empty(); }
    const Elements& elements() const { return elements_; }

    /// The most elements in a part of a row. The largest element of a part determines its scale, so longer
    /// parts would be rounded more coarsely. Shorter ones would take more time, because each part is scaled
    /// separately.
    static constexpr std::int64_t longestPart = IntegerFunctions::maxRowBytes;
    std::int64_t parts() const { return parts_; } ///< parts in a row
    /// The number of elements in a part, a multiple of 64. The last part is padded with zeros.
    std::int64_t partDepth() const { return partDepth_; }
    /// Returns the integers in a part of a row. If they have to be looked up in a table, they are written to
    /// `buffer`, which needs room for `partDepth()`. A few rows of zeros follow the last row, so that several
    /// rows can always be read together.
    const std::int8_t* numbers(std::int64_t part, std::int64_t row, std::int8_t* buffer) const {
        const std::int8_t* const held = numbers_.get() + (part * paddedRows_ + row) * partBytes_;
        if (tables_.empty()) return held;
        lookUp(held, row, buffer);
        return buffer;
    }
    /// Returns four rows in the form that `IntegerFunctions::multiplyVector` reads.
    IntegerFunctions::Rows fourRows(std::int64_t first) const;
    const float* shifts() const { return shifts_.data(); } ///< one per row
    /// Returns a single element, not yet multiplied by the factor of its column.
    float element(std::int64_t row, std::int64_t column) const;
    /// The scale of the part in each row.
    const float* scales(std::int64_t part) const { return scales_.data() + part * paddedRows_; }
    /// The sum of the part in each row, before the shift.
    const float* sums(std::int64_t part) const { return sums_.data() + part * paddedRows_; }
    /// The factor of each column; empty if all are 1.
    const std::vector<float>& factors() const { return factors_; }

private:
    void findFactors(const std::vector<float>& sizes);
    bool storeSparse(const ReadRow& readRow);
    bool storeIntegers(const ReadRow& readRow, bool haveTables);
    void quantizeRow(std::int64_t row, const float* elements);
    void findShift(std::int64_t row, const float* elements);
    bool tabulateRow(std::int64_t row, const float* elements);
    void lookUp(const std::int8_t* indices, std::int64_t row, std::int8_t* to) const;

    static constexpr std::int64_t paddingRows = 8; ///< the rows of zeros after the last row
    static constexpr std::int64_t tableSize = 16;  ///< as many as 4 bits can distinguish

    std::int64_t rows_, depth_, parts_, partDepth_, partBytes_ = 0, paddedRows_;
    std::shared_ptr<std::int8_t> numbers_;
    std::vector<std::int8_t> tables_; ///< one table per row; empty if the integers are stored themselves
    std::vector<float> scales_, sums_, shifts_, factors_;
    Elements elements_;
};

} // namespace platform::network
