#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstddef>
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
    /// Whoever gives an array back must not keep another handle on it.
    void returnArray(platform::MLMultiArray array);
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
