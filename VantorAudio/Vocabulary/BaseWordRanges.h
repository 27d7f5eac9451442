#pragma once

#include "VantorAudio/Vocabulary/RescoringTypes.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Returns the byte range of each word of a transcript within its text. "Base" means the transcript before
/// any word is replaced.
///
/// Quotation marks around a word are left out, and so are full stops, commas and semicolons after it: the
/// range of `"Hello",` covers only `Hello`. If punctuation that can't belong to a word is left at either end,
/// such as a bracket, the word has no range. If the words match the text in several ways, or not at all, all
/// ranges are missing.
std::vector<std::optional<IndexRange>> alignBaseWordsToUTF8Ranges(std::string_view baseText,
                                                                  std::span<const std::string> baseWords);
/// Returns this part of the text, or nothing if the range would split a character.
std::optional<std::string_view> substringOfUTF8Range(std::string_view text, IndexRange utf8Range);

} // namespace vantor
