#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <optional>
#include <vector>

namespace auralex {

/// The inputs of the text decoder, a network that predicts one token in each step. They are created once for
/// each transcription and updated in place, so they serve only one decoding at a time.
///
/// The caches hold what the network has computed for earlier tokens, with one column per token. In the
/// shapes, E is the height of a column, S the number of columns, and N the number of audio frames.
struct DecodingInputs {
    std::vector<int> initialPrompt;               ///< the tokens that the next window begins with
    platform::MLMultiArray inputIds;              ///< [1] int32: the token of this step
    platform::MLMultiArray cacheLength;           ///< [1] int32: columns filled so far
    platform::MLMultiArray keyCache;              ///< [1, E, 1, S] float16
    platform::MLMultiArray valueCache;            ///< [1, E, 1, S] float16
    platform::MLMultiArray alignmentWeights;      ///< [S, N] float16: which frames each token refers to
    platform::MLMultiArray kvCacheUpdateMask;     ///< [1, S] int32: 1 for the column that this step fills
    platform::MLMultiArray decoderKeyPaddingMask; ///< [1, S] float16: 0 shows a column, -10000 hides it

    /// Prepares the inputs for the next decoding: sets the cache length to 0, and resets the masks of the
    /// first `maxTokenContext` columns. The caches keep their old contents, but the masks hide them.
    void reset(int maxTokenContext);
};

/// The decoder's caches after it has decoded a window. The next decoding overwrites them. Row i of
/// `alignmentWeights` belongs to the i-th token of the result.
struct DecodingCache {
    std::optional<platform::MLMultiArray> keyCache;
    std::optional<platform::MLMultiArray> valueCache;
    std::optional<platform::MLMultiArray> alignmentWeights;
};

} // namespace auralex
