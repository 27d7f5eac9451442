#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <map>
#include <mutex>
#include <utility>
#include <vector>

namespace vantor {

/// A pool of reusable arrays. It keeps a limited number of them, and frees the others. Thread-safe.
class MLArrayCache {
public:
    using Key = std::pair<platform::MLMultiArray::Shape, platform::MLMultiArrayDataType>;

    /// Returns an array of this shape and type, which may have old contents. Throws ANEMemoryError.
    platform::MLMultiArray getArray(const platform::MLMultiArray::Shape& shape,
                                    platform::MLMultiArrayDataType dataType);
    /// Puts an array back into the pool. The caller must not keep a copy of it, because copies share the
    /// memory. Never throws.
    void returnArray(platform::MLMultiArray array);

    /// An array from the pool, which is put back when this object is destroyed.
    class Loan {
    public:
        Loan(MLArrayCache& cache, platform::MLMultiArray array) : cache_(cache), array_(std::move(array)) {}
        Loan(const Loan&) = delete;
        ~Loan() { cache_.returnArray(std::move(array_)); }
        const platform::MLMultiArray& operator*() const { return array_; }
        const platform::MLMultiArray* operator->() const { return &array_; }

    private:
        MLArrayCache& cache_;
        platform::MLMultiArray array_;
    };
    /// Like `getArray`, but the array is put back automatically.
    Loan borrow(const platform::MLMultiArray::Shape& shape, platform::MLMultiArrayDataType dataType) {
        return {*this, getArray(shape, dataType)};
    }

    /// Creates a few arrays of each shape and type in advance, if there is enough memory.
    void prewarm(const std::vector<Key>& shapes);
    void clear();

private:
    std::mutex mutex_;
    std::map<Key, std::vector<platform::MLMultiArray>> cache_;
};

/// Returns the process-wide pool.
MLArrayCache& sharedMLArrayCache();

} // namespace vantor
