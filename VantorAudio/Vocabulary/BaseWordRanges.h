#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Returns the byte range of each word of a transcript within its text, without surrounding quotation marks
/// and punctuation. Empty for a word with any other symbol at its edge, and for all words unless there is
/// exactly one way to align them with the text.
std::vector<std::optional<IndexRange>> alignBaseWordsToUTF8Ranges(std::string_view baseText,
                                                                  std::span<const std::string> baseWords);
/// Returns nothing if the range would split a character.
std::optional<std::string_view> substringOfUTF8Range(std::string_view text, IndexRange utf8Range);

} // namespace vantor
