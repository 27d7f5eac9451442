#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace platform::network {

/// A constant matrix in 8 bits, the form in which products read it. An element is a whole number from -127 to
/// 127 times a scale, and every part of every row has a scale of its own.
///
/// A few columns may be much larger or smaller than the rest, which would leave nothing of the small ones:
/// their share is taken out as a factor, by which the other side of the product is multiplied instead.
class EightBitMatrix {
public:
    /// Gives the elements of a row. Called by several threads.
    using ReadRow = std::function<void(std::int64_t row, float* to)>;
    EightBitMatrix(std::int64_t rows, std::int64_t depth, const ReadRow& readRow);

    std::int64_t rows() const { return rows_; }
    std::int64_t depth() const { return depth_; } ///< elements in a row

    /// Elements from `first` on, in row-major order, in single precision.
    void read(std::int64_t first, std::int64_t count, float* to) const;

    /// The longer a part, the coarser its steps: its largest element decides on them. The shorter, the more
    /// time goes into scaling.
    static constexpr std::int64_t longestPart = 320;
    std::int64_t parts() const { return parts_; }         ///< of a row
    std::int64_t partDepth() const { return partDepth_; } ///< a multiple of 64, filled up with zeros
    /// A part of a row; that of the next row lies behind it. Behind the last row stand a few of zeros.
    const std::int8_t* numbers(std::int64_t part, std::int64_t row) const {
        return numbers_.get() + (part * roomyRows_ + row) * partDepth_;
    }
    const float* scales(std::int64_t part) const { return scales_.data() + part * roomyRows_; } ///< one a row
    /// The sum of the numbers times their scale, one a row.
    const float* sums(std::int64_t part) const { return sums_.data() + part * roomyRows_; }
    /// One a column, or none if all are 1.
    const std::vector<float>& factors() const { return factors_; }

private:
    void findFactors(const ReadRow& readRow);
    void convertRow(std::int64_t row, const float* elements);

    static constexpr std::int64_t spareRows = 8;

    std::int64_t rows_, depth_, parts_, partDepth_, roomyRows_;
    std::shared_ptr<std::int8_t> numbers_;
    std::vector<float> scales_, sums_, factors_;
};

} // namespace platform::network
