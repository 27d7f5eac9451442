#pragma once

#include "Platform/Models/Float16.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <vector>

namespace platform {

/// Element types. A value is the size in bits plus 0x10000 for floating point or 0x20000 for integers. The
/// values are stored in files and logs, so they can't change.
enum class MLMultiArrayDataType : int {
    float16 = 0x10000 + 16,
    float32 = 0x10000 + 32,
    float64 = 0x10000 + 64, ///< `double` in C++
    int8 = 0x20000 + 8,
    int32 = 0x20000 + 32,
};

/// The size of one element in bytes.
std::size_t elementSize(MLMultiArrayDataType type);

/// A multidimensional array of numbers, used for the inputs and outputs of models.
///
/// Copies share the same elements; `copy()` makes an independent array. Even a `const MLMultiArray` lets you
/// write the elements. Strides are counted in elements. Threads that share elements must synchronise.
///
/// Invalid arguments (a negative dimension, an index out of range, the wrong element type) throw an
/// `MLModelError` with `invalidInput`. A lack of memory for a new array throws one with `unsupported`.
class MLMultiArray {
public:
    using Shape = std::vector<std::int64_t>;

    /// Allocates a contiguous array, all zero and aligned to 64 bytes.
    MLMultiArray(Shape shape, MLMultiArrayDataType dataType);
    /// Wraps existing memory and keeps it alive. It must hold every element that shape and strides reach. To
    /// refer to a part of another array, pass `std::shared_ptr<void>(a.memory(), firstElement)`.
    MLMultiArray(std::shared_ptr<void> memory, Shape shape, MLMultiArrayDataType dataType, Shape strides);
    /// Returns a new array with these elements, in row-major order.
    static MLMultiArray ofFloats(Shape shape, const std::vector<float>& elements);
    static MLMultiArray ofInts(Shape shape, const std::vector<std::int32_t>& elements);

    const Shape& shape() const;
    const Shape& strides() const;
    MLMultiArrayDataType dataType() const;
    /// Number of elements; 1 for an empty shape.
    std::int64_t count() const;
    /// Whether the elements are in row-major order without gaps: `data()[i]` is the element at position i.
    bool isContiguous() const;

    /// A pointer to the first element, whatever its type.
    void* dataPointer() const;
    const std::shared_ptr<void>& memory() const;
    /// A pointer to the first element. `T` is float, Float16, double, std::int32_t or std::int8_t; throws if
    /// the array has another element type.
    template<typename T>
    T* data() const;

    /// One element, by its position in row-major order or by its index in each dimension. Slow: meant for
    /// tests and single values. Use `data()` to process whole arrays.
    double operator[](std::int64_t position) const;
    double operator[](std::initializer_list<std::int64_t> index) const;
    void set(std::int64_t position, double value) const;
    void set(std::initializer_list<std::int64_t> index, double value) const;

    /// Returns all elements in row-major order, whatever their type and strides.
    std::vector<float> toFloats() const;
    std::vector<std::int32_t> toInts() const;

    /// Sets every element, but nothing in gaps between rows. This is const because copies share the elements.
    void fill(double value) const;
    /// Copies the elements of an array of the same count, in row-major order, and converts their type.
    /// Integer types truncate fractions towards zero and clamp what they can't hold to the nearest value.
    void copyFrom(const MLMultiArray& source) const;
    /// Returns an independent, contiguous copy.
    MLMultiArray copy() const;

    /// Returns an array that shares these elements. The caller promises that nobody changes them while the
    /// returned array or a copy of it exists. Predictions can then compare it with earlier inputs without
    /// reading all elements every time.
    MLMultiArray asImmutable() const;
    /// Returns the place where predictions keep a hash of the elements, which is 0 until it is computed.
    /// Returns null if the array doesn't come from `asImmutable()`.
    std::atomic<std::uint64_t>* cachedFingerprint() const;

private:
    struct Layout;
    std::shared_ptr<const Layout> layout_;
};

extern template float* MLMultiArray::data<float>() const;
extern template Float16* MLMultiArray::data<Float16>() const;
extern template double* MLMultiArray::data<double>() const;
extern template std::int32_t* MLMultiArray::data<std::int32_t>() const;
extern template std::int8_t* MLMultiArray::data<std::int8_t>() const;

} // namespace platform
