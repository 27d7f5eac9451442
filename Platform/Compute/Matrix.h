#pragma once

#include <cstddef>
#include <initializer_list>
#include <span>
#include <stdexcept>
#include <utility>
#include <vector>

namespace platform {

/// A row-major matrix in one block of memory.
template<class T>
class Matrix {
public:
    Matrix() = default;
    Matrix(std::size_t rows, std::size_t columns, T value = T{})
        : rows_(rows), columns_(columns), values_(rows * columns, value) {}

    /// Takes ownership of the values. Throws std::invalid_argument unless there are rows x columns of them.
    Matrix(std::size_t rows, std::size_t columns, std::vector<T> values)
        : rows_(rows), columns_(columns), values_(std::move(values)) {
        if (values_.size() != rows * columns)
            throw std::invalid_argument("the number of values doesn't match the size of the matrix");
    }

    /// Creates a matrix from rows in braces. Throws std::invalid_argument if they differ in length.
    Matrix(std::initializer_list<std::initializer_list<T>> rows) {
        for (const auto& row : rows) appendRow(std::span(row.begin(), row.size()));
    }

    std::size_t rows() const { return rows_; }
    std::size_t columns() const { return columns_; }
    bool empty() const { return rows_ == 0; }

    T& operator()(std::size_t row, std::size_t column) { return values_[row * columns_ + column]; }
    const T& operator()(std::size_t row, std::size_t column) const {
        return values_[row * columns_ + column];
    }

    std::span<T> row(std::size_t index) { return {values_.data() + index * columns_, columns_}; }
    std::span<const T> row(std::size_t index) const { return {values_.data() + index * columns_, columns_}; }

    std::span<T> values() { return values_; }
    std::span<const T> values() const { return values_; }

    /// Adds a row at the end. The first one sets the number of columns. Throws std::invalid_argument if a
    /// later one differs in length.
    template<class U>
    void appendRow(std::span<U> row) {
        if (rows_ == 0) columns_ = row.size();
        if (row.size() != columns_) throw std::invalid_argument("the rows of the matrix differ in length");
        values_.insert(values_.end(), row.begin(), row.end());
        ++rows_;
    }

    bool operator==(const Matrix&) const = default;

private:
    std::size_t rows_ = 0;
    std::size_t columns_ = 0;
    std::vector<T> values_;
};

/// Returns `a` times the transpose of `b`: entry (i, j) is the dot product of row i of `a` and row j of `b`.
/// Throws std::invalid_argument if their rows differ in length.
Matrix<double> multiplyByTransposed(const Matrix<double>& a, const Matrix<double>& b);

/// Returns the transpose of `a`, times `b`: entry (i, j) is the dot product of column i of `a` and column j
/// of `b`. Throws std::invalid_argument if their columns differ in length.
Matrix<double> multiplyTransposedBy(const Matrix<double>& a, const Matrix<double>& b);

} // namespace platform
