#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A stretch of text in one style.
struct StyledText {
    std::string text;
    bool isEmphasized = false, isStrong = false, isStruck = false, isCode = false;
    std::string link = {}; ///< the address

    bool operator==(const StyledText&) const = default;
};

/// Parses the markup inside a line or paragraph as CommonMark does, with "~~" for struck-out text. Keeps
/// white space. HTML stays text, and images are replaced by their descriptions. Never fails: unfinished
/// markup is text.
std::vector<StyledText> parseInlineMarkdown(std::string_view markdown);

} // namespace lavena
