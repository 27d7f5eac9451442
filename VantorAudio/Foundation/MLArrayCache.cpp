#include "VantorAudio/Foundation/MLArrayCache.h"

#include "VantorAudio/Foundation/ANEMemory.h"

#include <algorithm>
#include <new>

namespace vantor {

using platform::MLMultiArray;

/// How many arrays the pool keeps. Each kind of array (shape and type) gets an equal share.
constexpr std::size_t maxArrays = 100;

MLMultiArray MLArrayCache::getArray(const MLMultiArray::Shape& shape,
                                    platform::MLMultiArrayDataType dataType) {
    {
        std::lock_guard lock(mutex_);
        const auto found = cache_.find({shape, dataType});
        if (found != cache_.end() && !found->second.empty()) {
            MLMultiArray array = std::move(found->second.back());
            found->second.pop_back();
            return array;
        }
    }
    return ANEMemoryUtils::createAlignedArray(shape, dataType);
}

void MLArrayCache::returnArray(MLMultiArray array) {
    std::lock_guard lock(mutex_);
    const std::size_t kinds = cache_.size(), maxPerKind = maxArrays / std::max<std::size_t>(kinds, 1);
    if (maxPerKind == 0) return;
    try {
        auto& arrays = cache_[{array.shape(), array.dataType()}];
        if (arrays.size() < maxPerKind) arrays.push_back(std::move(array));
    } catch (const std::bad_alloc&) {
        // Memory is short, so the array is freed instead.
    }
}

void MLArrayCache::prewarm(const std::vector<Key>& shapes) {
    if (shapes.empty()) return;
    // 5 arrays of each kind are enough to begin with.
    const std::size_t count = std::min<std::size_t>(5, maxArrays / shapes.size());
    for (const Key& key : shapes) {
        std::vector<MLMultiArray> arrays;
        try {
            while (arrays.size() < count)
                arrays.push_back(ANEMemoryUtils::createAlignedArray(key.first, key.second));
        } catch (const ANEMemoryError&) {
            continue; // there is too little memory now; `getArray` tries again
        }
        std::lock_guard lock(mutex_);
        cache_.insert_or_assign(key, std::move(arrays));
    }
}

void MLArrayCache::clear() {
    std::lock_guard lock(mutex_);
    cache_.clear();
}

MLArrayCache& sharedMLArrayCache() {
    static MLArrayCache cache;
    return cache;
}

} // namespace vantor
