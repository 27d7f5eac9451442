#include "Platform/Models/MLMultiArray.h"

#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <type_traits>

namespace platform {
namespace {

using Shape = MLMultiArray::Shape;

// The most elements in an array. With up to 8 bytes each and padding, a size in bytes can't overflow.
constexpr std::int64_t maxCount = std::numeric_limits<std::int64_t>::max() / 16;

[[noreturn]] void refuse(const char* text) { throw MLModelError(MLModelError::Reason::invalidInput, text); }

std::int64_t countOf(const Shape& shape) {
    std::int64_t count = 1;
    for (std::int64_t size : shape) {
        if (size < 0) refuse("An array's dimension can't be negative.");
        if (__builtin_mul_overflow(count, size, &count) || count > maxCount) refuse("An array is too large.");
    }
    return count;
}

Shape denseStrides(const Shape& shape) {
    Shape strides(shape.size());
    std::int64_t step = 1;
    for (std::size_t i = shape.size(); i-- > 0;) {
        strides[i] = step;
        step *= std::max<std::int64_t>(shape[i], 1);
    }
    return strides;
}

// Allocates zeros. calloc takes zeroed pages from the system if it can; they cost nothing until touched.
std::shared_ptr<void> allocate(std::int64_t bytes) {
    constexpr std::size_t alignment = 64;
    void* block = std::calloc(static_cast<std::size_t>(bytes) + alignment, 1);
    if (!block)
        throw MLModelError(MLModelError::Reason::unsupported, "There is not enough memory for an array.");
    const auto start = (reinterpret_cast<std::uintptr_t>(block) + alignment) / alignment * alignment;
    return {reinterpret_cast<void*>(start), [block](void*) { std::free(block); }};
}

// Calls visit<T>(), where T is the C++ type that stands for `type`.
template<typename Visit>
void withType(MLMultiArrayDataType type, Visit visit) {
    switch (type) {
    case MLMultiArrayDataType::float16:
        return visit.template operator()<Float16>();
    case MLMultiArrayDataType::float32:
        return visit.template operator()<float>();
    case MLMultiArrayDataType::float64:
        return visit.template operator()<double>();
    case MLMultiArrayDataType::int8:
        return visit.template operator()<std::int8_t>();
    case MLMultiArrayDataType::int32:
        return visit.template operator()<std::int32_t>();
    }
    refuse("Unknown element type of an array.");
}

// Converts a number. Integer types drop the fraction and clamp to their range; NaN becomes 0.
template<typename To, typename From>
To converted(From value) {
    if constexpr (std::is_integral_v<To> && !std::is_same_v<To, From>) {
        const double number = static_cast<double>(value);
        if (std::isnan(number)) return 0;
        return static_cast<To>(
            std::clamp<double>(number, std::numeric_limits<To>::min(), std::numeric_limits<To>::max()));
    } else {
        return static_cast<To>(value);
    }
}

// Copies elements that are `fromStep` apart to places that are `toStep` apart, and converts their type.
// Usually much faster if both steps are 1.
template<typename From, typename To>
void copyRow(const From* from, std::int64_t fromStep, To* to, std::int64_t toStep, std::int64_t count) {
    constexpr bool halfAndSingle = (std::is_same_v<From, Float16> && std::is_same_v<To, float>) ||
                                   (std::is_same_v<From, float> && std::is_same_v<To, Float16>);
    if (fromStep == 1 && toStep == 1) {
        if constexpr (std::is_same_v<From, To>) {
            std::memmove(to, from, static_cast<std::size_t>(count) * sizeof(To));
            return;
        } else if constexpr (halfAndSingle) {
            convert(from, to, static_cast<std::size_t>(count));
            return;
        }
    }
    for (std::int64_t i = 0; i < count; ++i) to[i * toStep] = converted<To>(from[i * fromStep]);
}

// Visits two arrays of the same shape row by row. Calls visit(offset in A, offset in B, step in A, step in B,
// length) for each row. Merges adjacent dimensions that are contiguous in both arrays, for long rows.
template<typename Visit>
void forEachRow(const Shape& shape, const Shape& stridesA, const Shape& stridesB, Visit visit) {
    struct Dimension {
        std::int64_t size, strideA, strideB, index = 0;
    };
    std::vector<Dimension> dimensions;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        if (shape[i] == 0) return; // there are no elements
        if (shape[i] == 1) continue;
        Dimension* const outer = dimensions.empty() ? nullptr : &dimensions.back();
        if (outer && outer->strideA == stridesA[i] * shape[i] && outer->strideB == stridesB[i] * shape[i])
            *outer = {outer->size * shape[i], stridesA[i], stridesB[i]};
        else
            dimensions.push_back({shape[i], stridesA[i], stridesB[i]});
    }
    if (dimensions.empty()) dimensions.push_back({1, 1, 1}); // a single element
    const Dimension row = dimensions.back();
    dimensions.pop_back();
    std::int64_t offsetA = 0, offsetB = 0;
    for (;;) {
        visit(offsetA, offsetB, row.strideA, row.strideB, row.size);
        // Moves on to the next row, like the digits of a counter: the last dimension first.
        auto dimension = dimensions.rbegin();
        for (;; ++dimension) {
            if (dimension == dimensions.rend()) return;
            offsetA += dimension->strideA;
            offsetB += dimension->strideB;
            if (++dimension->index < dimension->size) break;
            offsetA -= dimension->strideA * dimension->size;
            offsetB -= dimension->strideB * dimension->size;
            dimension->index = 0;
        }
    }
}

template<typename T>
constexpr MLMultiArrayDataType typeOf() {
    if constexpr (std::is_same_v<T, Float16>) return MLMultiArrayDataType::float16;
    if constexpr (std::is_same_v<T, float>) return MLMultiArrayDataType::float32;
    if constexpr (std::is_same_v<T, double>) return MLMultiArrayDataType::float64;
    if constexpr (std::is_same_v<T, std::int8_t>) return MLMultiArrayDataType::int8;
    if constexpr (std::is_same_v<T, std::int32_t>) return MLMultiArrayDataType::int32;
}

template<typename T>
MLMultiArray arrayOf(Shape shape, const std::vector<T>& elements) {
    MLMultiArray array(std::move(shape), typeOf<T>());
    if (array.count() != static_cast<std::int64_t>(elements.size()))
        refuse("The number of elements doesn't match the array's shape.");
    if (!elements.empty()) std::memcpy(array.dataPointer(), elements.data(), elements.size() * sizeof(T));
    return array;
}

template<typename T>
std::vector<T> elementsOf(const MLMultiArray& array) {
    std::vector<T> elements(static_cast<std::size_t>(array.count()));
    const std::shared_ptr<void> unowned(std::shared_ptr<void>(), elements.data());
    const MLMultiArray target(unowned, {array.count()}, typeOf<T>(), {1});
    target.copyFrom(array);
    return elements;
}

} // namespace

std::size_t elementSize(MLMultiArrayDataType type) {
    std::size_t size = 0;
    withType(type, [&]<typename T>() { size = sizeof(T); });
    return size;
}

struct MLMultiArray::Layout {
    std::shared_ptr<void> memory;
    Shape shape;
    Shape strides;
    MLMultiArrayDataType dataType;
    std::int64_t count;
    bool isContiguous;
    /// A hash of the elements, see `cachedFingerprint`. Null unless the array is immutable.
    std::shared_ptr<std::atomic<std::uint64_t>> fingerprint = nullptr;

    std::int64_t offset(std::int64_t position) const {
        if (position < 0 || position >= count) refuse("An array index is out of range.");
        if (isContiguous) return position;
        std::int64_t result = 0;
        for (std::size_t i = shape.size(); i-- > 0;) {
            result += position % shape[i] * strides[i];
            position /= shape[i];
        }
        return result;
    }

    std::int64_t offset(std::initializer_list<std::int64_t> index) const {
        if (index.size() != shape.size()) refuse("An array index is out of range.");
        std::int64_t result = 0;
        std::size_t i = 0;
        for (std::int64_t place : index) {
            if (place < 0 || place >= shape[i]) refuse("An array index is out of range.");
            result += place * strides[i++];
        }
        return result;
    }

    double get(std::int64_t offset) const {
        double value = 0;
        withType(dataType, [&]<typename T>() {
            value = static_cast<double>(static_cast<const T*>(memory.get())[offset]);
        });
        return value;
    }

    void set(std::int64_t offset, double value) const {
        withType(dataType,
                 [&]<typename T>() { static_cast<T*>(memory.get())[offset] = converted<T>(value); });
    }
};

MLMultiArray::MLMultiArray(Shape shape, MLMultiArrayDataType dataType) {
    const std::int64_t count = countOf(shape);
    auto memory = allocate(count * static_cast<std::int64_t>(elementSize(dataType)));
    Shape strides = denseStrides(shape);
    constexpr bool isContiguous = true;
    layout_ = std::make_shared<const Layout>(
        Layout{std::move(memory), std::move(shape), std::move(strides), dataType, count, isContiguous});
}

MLMultiArray::MLMultiArray(std::shared_ptr<void> memory, Shape shape, MLMultiArrayDataType dataType,
                           Shape strides) {
    if (shape.size() != strides.size()) refuse("An array needs as many strides as dimensions.");
    const std::int64_t count = countOf(shape);
    elementSize(dataType); // throws if the type is unknown
    const Shape dense = denseStrides(shape);
    bool isContiguous = true;
    for (std::size_t i = 0; i < shape.size(); ++i)
        if (shape[i] > 1 && strides[i] != dense[i]) isContiguous = false;
    layout_ = std::make_shared<const Layout>(
        Layout{std::move(memory), std::move(shape), std::move(strides), dataType, count, isContiguous});
}

MLMultiArray MLMultiArray::ofFloats(Shape shape, const std::vector<float>& elements) {
    return arrayOf(std::move(shape), elements);
}

MLMultiArray MLMultiArray::ofInts(Shape shape, const std::vector<std::int32_t>& elements) {
    return arrayOf(std::move(shape), elements);
}

const MLMultiArray::Shape& MLMultiArray::shape() const { return layout_->shape; }
const MLMultiArray::Shape& MLMultiArray::strides() const { return layout_->strides; }
MLMultiArrayDataType MLMultiArray::dataType() const { return layout_->dataType; }
std::int64_t MLMultiArray::count() const { return layout_->count; }
bool MLMultiArray::isContiguous() const { return layout_->isContiguous; }
void* MLMultiArray::dataPointer() const { return layout_->memory.get(); }
const std::shared_ptr<void>& MLMultiArray::memory() const { return layout_->memory; }

template<typename T>
T* MLMultiArray::data() const {
    if (layout_->dataType != typeOf<T>()) refuse("An array has a different element type than requested.");
    return static_cast<T*>(layout_->memory.get());
}
template float* MLMultiArray::data<float>() const;
template Float16* MLMultiArray::data<Float16>() const;
template double* MLMultiArray::data<double>() const;
template std::int32_t* MLMultiArray::data<std::int32_t>() const;
template std::int8_t* MLMultiArray::data<std::int8_t>() const;

double MLMultiArray::operator[](std::int64_t position) const {
    return layout_->get(layout_->offset(position));
}
double MLMultiArray::operator[](std::initializer_list<std::int64_t> index) const {
    return layout_->get(layout_->offset(index));
}
void MLMultiArray::set(std::int64_t position, double value) const {
    layout_->set(layout_->offset(position), value);
}
void MLMultiArray::set(std::initializer_list<std::int64_t> index, double value) const {
    layout_->set(layout_->offset(index), value);
}

std::vector<float> MLMultiArray::toFloats() const { return elementsOf<float>(*this); }
std::vector<std::int32_t> MLMultiArray::toInts() const { return elementsOf<std::int32_t>(*this); }

void MLMultiArray::fill(double value) const {
    withType(dataType(), [&]<typename T>() {
        const T element = converted<T>(value);
        T* elements = static_cast<T*>(dataPointer());
        // `forEachRow` expects two arrays, so this one serves as both.
        forEachRow(shape(), strides(), strides(), [&](auto start, auto, auto step, auto, auto length) {
            for (std::int64_t i = 0; i < length; ++i) elements[start + i * step] = element;
        });
    });
}

void MLMultiArray::copyFrom(const MLMultiArray& source) const {
    if (source.count() != count()) refuse("An array can only be copied to one of the same size.");
    if (!source.isContiguous() && source.shape() != shape()) return copyFrom(source.copy());
    // A contiguous source can be read as if it had the shape of this array.
    const Shape sourceStrides = source.isContiguous() ? denseStrides(shape()) : source.strides();
    withType(source.dataType(), [&]<typename From>() {
        withType(dataType(), [&]<typename To>() {
            const From* from = static_cast<const From*>(source.dataPointer());
            To* to = static_cast<To*>(dataPointer());
            forEachRow(shape(), sourceStrides, strides(),
                       [&](auto fromStart, auto toStart, auto fromStep, auto toStep, auto length) {
                           copyRow(from + fromStart, fromStep, to + toStart, toStep, length);
                       });
        });
    });
}

MLMultiArray MLMultiArray::copy() const {
    MLMultiArray result(shape(), dataType());
    result.copyFrom(*this);
    return result;
}

MLMultiArray MLMultiArray::asImmutable() const {
    // The elements won't change any more, so a hash of them can be kept.
    const auto layout = std::make_shared<Layout>(*layout_);
    layout->fingerprint = std::make_shared<std::atomic<std::uint64_t>>(0);
    MLMultiArray result = *this;
    result.layout_ = layout;
    return result;
}

std::atomic<std::uint64_t>* MLMultiArray::cachedFingerprint() const { return layout_->fingerprint.get(); }

} // namespace platform
