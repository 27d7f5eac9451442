#pragma once

#include "VantorAudio/Recognition/ASRConstants.h"

#include <string_view>

namespace vantor {

/// Whether a token's text starts a word, with "▁" (U+2581) or a space.
inline bool isWordBoundary(std::string_view token) {
    return token.starts_with(ASRConstants::sentencePieceWordBoundary) || token.starts_with(' ');
}

/// Removes one "▁" or space from the beginning, if there is one.
inline std::string_view stripWordBoundaryPrefix(std::string_view token) {
    if (token.starts_with(' ')) return token.substr(1);
    return isWordBoundary(token) ? token.substr(ASRConstants::sentencePieceWordBoundary.size()) : token;
}

} // namespace vantor
