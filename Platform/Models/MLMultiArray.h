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

/// Element types; the raw values are stored in files and logs.
enum class MLMultiArrayDataType : int {
    float16 = 65552,
    float32 = 65568,
    float64 = 65600, ///< what callers call "double"
    int8 = 131080,
    int32 = 131104,
};

/// Bytes of one element.
std::size_t elementSize(MLMultiArrayDataType type);

/// An array of numbers with any number of dimensions, what models take and give.
///
/// It is a handle: copies share the elements, and a `const MLMultiArray` still lets you write them. `copy()`
/// makes an independent one. Strides count elements. Reading and writing from several threads at once needs
/// the callers' own agreement, as for any memory.
///
/// Whatever doesn't fit (a negative dimension, an index outside, another element type than asked for) throws
/// `MLModelError` with `invalidInput`; more memory than there is, one with `unsupported`.
class MLMultiArray {
public:
    using Shape = std::vector<std::int64_t>;

    /// New memory, aligned to 64 bytes, without gaps, all zero.
    MLMultiArray(Shape shape, MLMultiArrayDataType dataType);
    /// Existing memory, which must hold every element that shape and strides reach and is kept as long as the
    /// array lives. A part of another array: `{std::shared_ptr<void>(a.memory(), firstElement), ...}`.
    MLMultiArray(std::shared_ptr<void> memory, Shape shape, MLMultiArrayDataType dataType, Shape strides);
    /// New arrays of the given elements, in row-major order.
    static MLMultiArray ofFloats(Shape shape, const std::vector<float>& elements);
    static MLMultiArray ofInts(Shape shape, const std::vector<std::int32_t>& elements);

    const Shape& shape() const;
    const Shape& strides() const;
    MLMultiArrayDataType dataType() const;
    /// Number of elements; 1 for an empty shape.
    std::int64_t count() const;
    /// Whether the elements lie in row-major order without gaps, so that `data()` can be walked from 0 to
    /// `count()`.
    bool isContiguous() const;

    /// The first element, whatever its type.
    void* dataPointer() const;
    const std::shared_ptr<void>& memory() const;
    /// The first element as float, Float16, double, std::int32_t or std::int8_t; throws if the array holds
    /// another.
    template<typename T>
    T* data() const;

    /// One element by its place in row-major order, or by its index in each dimension. Slow: for tests and
    /// single values; walk `data()` for more.
    double operator[](std::int64_t position) const;
    double operator[](std::initializer_list<std::int64_t> index) const;
    void set(std::int64_t position, double value) const;
    void set(std::initializer_list<std::int64_t> index, double value) const;

    /// All elements in row-major order, whatever type and strides.
    std::vector<float> toFloats() const;
    std::vector<std::int32_t> toInts() const;

    /// Sets every element; gaps between rows are left alone.
    void fill(double value) const;
    /// Takes the elements of an array with as many elements, in row-major order, converting their type.
    /// Fractions are cut off towards zero, and what an integer type can't hold becomes its nearest value.
    void copyFrom(const MLMultiArray& source) const;
    /// An independent array without gaps.
    MLMultiArray copy() const;

    /// The same elements for several predictions, with the promise that nobody changes them while this handle
    /// or a copy of it lives. What depends on them alone is then found again without reading them.
    MLMultiArray unchanging() const;
    /// What the elements were found to be, 0 until then; null without that promise.
    std::atomic<std::uint64_t>* knownFingerprint() const;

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
