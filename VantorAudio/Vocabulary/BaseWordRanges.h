#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Finds the words of a transcript in its text and tells their bytes, without quotation marks and signs of a
/// sentence around them. Nothing for a word that has a sign of another kind at its edge, and for all of them
/// unless there is exactly one way to lay the words over the text.
std::vector<std::optional<IndexRange>> alignBaseWordsToUTF8Ranges(std::string_view baseText,
                                                                  std::span<const std::string> baseWords);
/// Nothing when a character would be cut.
std::optional<std::string_view> substringOfUTF8Range(std::string_view text, IndexRange utf8Range);

} // namespace vantor
