#include "Auralex/Models/DecodingInputs.h"

namespace auralex {

void DecodingInputs::reset(int maxTokenContext) {
    cacheLength.set(0, 0);
    for (int column = 0; column < maxTokenContext; ++column) {
        decoderKeyPaddingMask.set(column, column == 0 ? 0 : -10'000);
        kvCacheUpdateMask.set(column, column == 0 ? 1 : 0);
    }
}

} // namespace auralex
