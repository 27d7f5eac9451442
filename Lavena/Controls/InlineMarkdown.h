#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A stretch of text in one style.
struct StyledText {
    std::string text;
    bool isEmphasized = false, isStrong = false, isStruck = false, isCode = false;
    std::string link = {}; ///< the address; empty if the text is no link

    bool operator==(const StyledText&) const = default;
};

/// Splits a paragraph of Markdown into stretches of one style: `a *b*` becomes "a " and an emphasised "b".
/// Mostly follows CommonMark, the standard for Markdown, and also knows "~~" for struck-out text.
///
/// Keeps white space, except in code. HTML stays as it is written, and images are replaced by their
/// descriptions. Never fails: markup that isn't finished is kept as text.
std::vector<StyledText> parseInlineMarkdown(std::string_view markdown);

} // namespace lavena
