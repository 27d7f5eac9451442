#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/IntegerSums.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace platform::network {

/// A constant matrix that takes 8 bits per element or fewer. An element is an integer from -127 to 127,
/// multiplied by a scale. Each row is divided into parts of adjacent elements with a common scale.
///
/// Rounding changes the sum of a row. These errors would add up in products, because most numbers are
/// positive after an activation. So a small number, the correction, is added to all elements of the row to
/// restore the sum.
///
/// A few columns may be much larger or smaller than the rest, and small elements would then be rounded to 0.
/// Such columns are divided by a factor, and the other side of the product is multiplied by it instead.
///
/// If no row has more than 16 different elements, each element usually takes 4 bits: its index in a table of
/// the row. If almost all elements are 0, only the others are stored, in half precision.
class EightBitMatrix {
public:
    /// Writes the elements of a row to `to`. Several threads call it at once.
    using ReadRow = std::function<void(std::int64_t row, float* to)>;
    EightBitMatrix(std::int64_t rows, std::int64_t rowLength, const ReadRow& readRow);

    std::int64_t rows() const { return rows_; }
    std::int64_t rowLength() const { return rowLength_; }

    /// Writes `count` elements to `to` in single precision, in row-major order from index `first` on.
    void read(std::int64_t first, std::int64_t count, float* to) const;

    /// The elements that aren't 0, row by row.
    struct NonZeros {
        std::vector<std::uint32_t> starts; ///< index of each row's first element, then the total
        std::vector<std::uint16_t> columns;
        std::vector<Float16> values;
    };
    /// Whether only the elements that aren't 0 are stored. The matrix then has `nonZeros()`, but none of the
    /// integers, scales and corrections below.
    bool isSparse() const { return !nonZeros_.starts.empty(); }
    const NonZeros& nonZeros() const { return nonZeros_; }

    /// The maximum length of a part. (`IntegerFunctions::addByteProducts` multiplies one part of a row at a
    /// time.) The largest element of a part determines its scale, so longer parts would be rounded more
    /// coarsely. Shorter ones would take more time, because each part is scaled separately.
    static constexpr std::int64_t maxPartLength = IntegerFunctions::maxRowBytes;
    std::int64_t parts() const { return partsPerRow_; } ///< parts in a row
    /// The number of elements in a part, a multiple of 64. The last part is padded with zeros.
    std::int64_t partLength() const { return partLength_; }
    /// Returns the integers in a part of a row. If they have to be looked up in a table, they are written to
    /// `buffer`, which needs room for `partLength()`. A few rows of zeros follow the last row, so that
    /// several rows can always be read together.
    const std::int8_t* numbers(std::int64_t part, std::int64_t row, std::int8_t* buffer) const {
        if (tables_.empty()) return addressOf(part, row);
        lookUp(addressOf(part, row), row, buffer);
        return buffer;
    }
    /// Returns the rows from `first` on in the form that `IntegerFunctions::multiplyVector` reads.
    IntegerFunctions::Rows rowsFrom(std::int64_t first) const;
    /// Returns a number for each row, which must be added to all its elements.
    const float* corrections() const { return corrections_.data(); }
    /// Returns a single element, not yet multiplied by the factor of its column.
    float element(std::int64_t row, std::int64_t column) const;
    /// The scales of one part of every row.
    const float* scales(std::int64_t part) const { return partScales_.data() + part * rowsWithPadding_; }
    /// The sums of the elements in one part of every row, before the correction.
    const float* sums(std::int64_t part) const { return partSums_.data() + part * rowsWithPadding_; }
    /// The factor of each column; empty if all are 1.
    const std::vector<float>& columnFactors() const { return columnFactors_; }

private:
    void findColumnFactors(const std::vector<float>& columnMagnitudes);
    bool storeSparse(const ReadRow& readRow);
    /// What is stored for an element: an integer, or the index of this integer in the table of the row.
    enum class Form { integers, tables };
    bool storeNumbers(const ReadRow& readRow, Form form);
    void quantizeRow(std::int64_t row, const float* elements);
    void findCorrection(std::int64_t row, const float* elements);
    bool tabulateRow(std::int64_t row, const float* elements);
    void lookUp(const std::int8_t* indices, std::int64_t row, std::int8_t* to) const;

    /// The rows of zeros after the last row. Up to 6 rows are read at once, so up to 5 of them come after the
    /// last row. Each of these 5 has a table, which is read together with the tables of the next 3 rows.
    static constexpr std::int64_t paddingRows = 5 + 3;
    static constexpr std::int64_t tableSize = 16; ///< as many as 4 bits can distinguish

    // The first part of every row comes first, then the second part of every row, and so on. `indexOf`
    // returns the index of a part of a row in `partScales_` and `partSums_`, and `addressOf` its address in
    // `numbers_`.
    std::size_t indexOf(std::int64_t part, std::int64_t row) const {
        return static_cast<std::size_t>(part * rowsWithPadding_ + row);
    }
    std::int8_t* addressOf(std::int64_t part, std::int64_t row) const {
        return numbers_.get() + (part * rowsWithPadding_ + row) * partBytes_;
    }

    std::int64_t rows_, rowLength_, partsPerRow_, partLength_, partBytes_ = 0, rowsWithPadding_;
    /// The integers themselves or, if there are tables, their indices in the table of the row.
    std::shared_ptr<std::int8_t> numbers_;
    std::vector<std::int8_t> tables_; ///< `tableSize` integers for each row; or empty
    std::vector<float> partScales_, partSums_;
    std::vector<float> corrections_;   ///< added to all elements of a row, because rounding changes their sum
    std::vector<float> columnFactors_; ///< by which the elements of each column were divided; or empty
    NonZeros nonZeros_;                ///< empty unless the matrix is sparse
};

} // namespace platform::network
