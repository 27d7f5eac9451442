#include "VantorAudio/Recognition/ASRConstants.h"

#include "VantorAudio/Recognition/WordBoundary.h"

#include <algorithm>

namespace vantor {

std::set<int> ASRConstants::punctuationTokenIds(const TokenPieces& vocabulary) {
    std::set<int> ids;
    for (const auto& [id, piece] : vocabulary)
        if (std::ranges::find(sentenceFinalPunctuation, stripWordBoundaryPrefix(piece)) !=
            sentenceFinalPunctuation.end())
            ids.insert(id);
    return ids;
}

} // namespace vantor
