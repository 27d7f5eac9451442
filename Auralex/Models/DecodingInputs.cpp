#include "Auralex/Models/DecodingInputs.h"

#include <algorithm>

namespace auralex {

void DecodingInputs::reset(int maxTokenContext) {
    cacheLength.set(0, 0);
    // Hides all columns except the first, which the next step fills.
    const std::int64_t columns = std::min<std::int64_t>(maxTokenContext, kvCacheUpdateMask.count());
    for (std::int64_t column = 0; column < columns; ++column) {
        decoderKeyPaddingMask.set(column, column == 0 ? 0 : -10'000);
        kvCacheUpdateMask.set(column, column == 0 ? 1 : 0);
    }
}

} // namespace auralex
