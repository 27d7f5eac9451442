#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A stretch of text that looks the same.
struct StyledText {
    std::string text;
    bool isEmphasized = false, isStrong = false, isStruck = false, isCode = false;
    std::string link = {}; ///< the address

    bool operator==(const StyledText&) const = default;
};

/// Reads the markup inside a line or paragraph as CommonMark does, with "~~" for what is struck out. White
/// space stays as written; HTML is text, and of an image its description is left. Never fails: markup that
/// isn't finished is text.
std::vector<StyledText> parseInlineMarkdown(std::string_view markdown);

} // namespace lavena
