#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <map>
#include <mutex>
#include <utility>
#include <vector>

namespace vantor {

/// Lends arrays that are made once and used again, about 100 of them at most. Any thread.
class MLArrayCache {
public:
    using Key = std::pair<platform::MLMultiArray::Shape, platform::MLMultiArrayDataType>;

    /// An array of that shape and type, with whatever its last user left in it. Throws ANEMemoryError.
    platform::MLMultiArray getArray(const platform::MLMultiArray::Shape& shape,
                                    platform::MLMultiArrayDataType dataType);
    /// Whoever gives an array back must not keep another handle on it. Never throws.
    void returnArray(platform::MLMultiArray array);

    /// An array that goes back by itself.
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

    /// Makes a few arrays of each kind. Without memory for them it leaves them out.
    void prewarm(const std::vector<Key>& shapes);
    void clear();

private:
    std::mutex mutex_;
    std::map<Key, std::vector<platform::MLMultiArray>> cache_;
};

/// The one pool of the process.
MLArrayCache& sharedMLArrayCache();

} // namespace vantor
