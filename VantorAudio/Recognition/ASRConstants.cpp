#include "VantorAudio/Recognition/ASRConstants.h"

#include <algorithm>

namespace vantor {

std::set<int> ASRConstants::punctuationTokenIds(const TokenPieces& vocabulary) {
    std::set<int> ids;
    for (const auto& [id, text] : vocabulary) {
        std::string_view piece = text;
        for (const std::string_view mark : {sentencePieceWordBoundary, std::string_view(" ")})
            if (piece.starts_with(mark)) {
                piece.remove_prefix(mark.size());
                break;
            }
        if (std::ranges::find(sentenceFinalPunctuation, piece) != sentenceFinalPunctuation.end())
            ids.insert(id);
    }
    return ids;
}

} // namespace vantor
