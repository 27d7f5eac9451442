#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <optional>
#include <vector>

namespace auralex {

/// The text decoder's inputs at each step. Created once per transcription and updated in place; one decoding
/// at a time. E: width of a cache column, S: number of cache columns, N: audio frames per window.
struct DecodingInputs {
    std::vector<int> initialPrompt;               ///< tokens that every window begins with
    platform::MLMultiArray inputIds;              ///< [1] int32: the token of this step
    platform::MLMultiArray cacheLength;           ///< [1] int32: columns filled so far
    platform::MLMultiArray keyCache;              ///< [1, E, 1, S] float16
    platform::MLMultiArray valueCache;            ///< [1, E, 1, S] float16
    platform::MLMultiArray alignmentWeights;      ///< [S, N] float16: attention to the audio, for word times
    platform::MLMultiArray kvCacheUpdateMask;     ///< [1, S] int32: 1 at the column that this step fills
    platform::MLMultiArray decoderKeyPaddingMask; ///< [1, S] float16: 0 for columns in use, otherwise -10000

    /// Returns to the first step: resets the cache length to 0, and the masks of the first `maxTokenContext`
    /// columns. The caches keep their contents, masked out.
    void reset(int maxTokenContext);
};

/// The caches after a decoding.
struct DecodingCache {
    std::optional<platform::MLMultiArray> keyCache;
    std::optional<platform::MLMultiArray> valueCache;
    std::optional<platform::MLMultiArray> alignmentWeights;
};

} // namespace auralex
