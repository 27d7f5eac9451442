#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/IntegerSums.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace platform::network {

/// A constant matrix in the form in which products read it, of 8 bits an element or fewer. An element is a
/// whole number from -127 to 127 times a scale, and every part of every row has a scale of its own. What
/// rounding has taken from a row as a whole, a shift gives back to all of its elements: behind an activation
/// most numbers are positive, and their products would add it up.
///
/// A few columns may be much larger or smaller than the rest, which would leave nothing of the small ones:
/// their share is taken out as a factor, by which the other side of the product is multiplied instead.
///
/// Where rows have no more than 16 different elements, each takes 4 bits: its place in the row's table. Of a
/// matrix that is 0 almost everywhere only the other elements are held.
class EightBitMatrix {
public:
    /// Gives the elements of a row. Called by several threads.
    using ReadRow = std::function<void(std::int64_t row, float* to)>;
    EightBitMatrix(std::int64_t rows, std::int64_t depth, const ReadRow& readRow);

    std::int64_t rows() const { return rows_; }
    std::int64_t depth() const { return depth_; } ///< elements in a row

    /// Elements from `first` on, in row-major order, in single precision.
    void read(std::int64_t first, std::int64_t count, float* to) const;

    /// All elements that aren't 0, row by row.
    struct Elements {
        std::vector<std::uint32_t> starts; ///< one a row, and the end
        std::vector<std::uint16_t> columns;
        std::vector<Float16> values;
    };
    /// Whether there is nothing but `elements`.
    bool isSparse() const { return !elements_.starts.empty(); }
    const Elements& elements() const { return elements_; }

    /// The longer a part, the coarser its steps: its largest element decides on them. The shorter, the more
    /// time goes into scaling.
    static constexpr std::int64_t longestPart = IntegerUnit::mostBytes;
    std::int64_t parts() const { return parts_; }         ///< of a row
    std::int64_t partDepth() const { return partDepth_; } ///< a multiple of 64, filled up with zeros
    /// A part of a row, where it lies or, if it has to be looked up, in `room`. Behind the last row stand a
    /// few of zeros.
    const std::int8_t* numbers(std::int64_t part, std::int64_t row, std::int8_t* room) const {
        const std::int8_t* const held = numbers_.get() + (part * roomyRows_ + row) * partBytes_;
        if (tables_.empty()) return held;
        lookUp(held, row, room);
        return room;
    }
    /// All parts of four rows for products with a vector.
    IntegerUnit::Rows fourRows(std::int64_t first) const;
    const float* shifts() const { return shifts_.data(); } ///< one a row
    /// A single element without its column's factor.
    float element(std::int64_t row, std::int64_t column) const;
    const float* scales(std::int64_t part) const { return scales_.data() + part * roomyRows_; } ///< one a row
    /// The sum of the numbers times their scale, one a row.
    const float* sums(std::int64_t part) const { return sums_.data() + part * roomyRows_; }
    /// One a column, or none if all are 1.
    const std::vector<float>& factors() const { return factors_; }

private:
    void findFactors(const std::vector<float>& sizes);
    bool holdElements(const ReadRow& readRow);
    bool holdNumbers(const ReadRow& readRow, bool haveTables);
    void convertRow(std::int64_t row, const float* elements);
    void findShift(std::int64_t row, const float* elements);
    bool tabulateRow(std::int64_t row, const float* elements);
    void lookUp(const std::int8_t* places, std::int64_t row, std::int8_t* to) const;

    static constexpr std::int64_t spareRows = 8;
    static constexpr std::int64_t tableSize = 16;

    std::int64_t rows_, depth_, parts_, partDepth_, partBytes_ = 0, roomyRows_;
    std::shared_ptr<std::int8_t> numbers_;
    std::vector<std::int8_t> tables_; ///< one a row, or none
    std::vector<float> scales_, sums_, shifts_, factors_;
    Elements elements_;
};

} // namespace platform::network
