#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A block of Markdown, such as a heading or a table. The chat lays out each block of an answer separately.
/// Markup inside a line, such as emphasis, stays in the text.
struct MarkdownBlock {
    enum class Kind { heading, listItem, table, code, quote, paragraph, rule };
    Kind kind = Kind::paragraph;
    std::string text = {};   ///< empty for tables and rules
    int level = 0;           ///< for headings, 1 to 6; for list items, the depth of indentation from 0
    std::string marker = {}; ///< for list items, "•" or the number with a dot
    std::vector<std::vector<std::string>> rows = {}; ///< for tables, the cells of each row

    bool operator==(const MarkdownBlock&) const = default;

    /// Splits a text into blocks. Never fails: whatever isn't Markdown becomes a paragraph.
    static std::vector<MarkdownBlock> parse(std::string_view text);
};

} // namespace lavena
