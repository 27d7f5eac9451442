#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <map>
#include <mutex>
#include <utility>
#include <vector>

namespace vantor {

/// A pool of reusable arrays, about 100 at most. Thread-safe.
class MLArrayCache {
public:
    using Key = std::pair<platform::MLMultiArray::Shape, platform::MLMultiArrayDataType>;

    /// Returns an array of this shape and type, which may have old contents. Throws ANEMemoryError.
    platform::MLMultiArray getArray(const platform::MLMultiArray::Shape& shape,
                                    platform::MLMultiArrayDataType dataType);
    /// Puts an array back. The caller must not keep another handle to it. Never throws.
    void returnArray(platform::MLMultiArray array);

    /// An array that returns to the pool automatically.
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
    Loan borrow(const platform::MLMultiArray::Shape& shape, platform::MLMultiArrayDataType dataType) {
        return {*this, getArray(shape, dataType)};
    }

    /// Creates a few arrays of each kind, if there is enough memory.
    void prewarm(const std::vector<Key>& shapes);
    void clear();

private:
    std::mutex mutex_;
    std::map<Key, std::vector<platform::MLMultiArray>> cache_;
};

/// Returns the process-wide pool.
MLArrayCache& sharedMLArrayCache();

} // namespace vantor
