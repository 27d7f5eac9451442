#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Returns the byte range of each word of a transcript within its text. Surrounding quotation marks and
/// punctuation are left out: the range of `"Hello",` covers only `Hello`. A word has no range if it then
/// still begins or ends with certain punctuation, such as a bracket. No word has a range unless there is
/// exactly one way to find all words in the text.
std::vector<std::optional<IndexRange>> alignBaseWordsToUTF8Ranges(std::string_view baseText,
                                                                  std::span<const std::string> baseWords);
/// Returns this part of the text, or nothing if the range would split a character.
std::optional<std::string_view> substringOfUTF8Range(std::string_view text, IndexRange utf8Range);

} // namespace vantor
