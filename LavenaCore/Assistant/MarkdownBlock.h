#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A block of an answer, laid out separately by the chat. Markup inside a line stays in the text.
struct MarkdownBlock {
    enum class Kind { heading, listItem, table, code, quote, paragraph, rule };
    Kind kind = Kind::paragraph;
    std::string text = {};   ///< of all except tables and rules
    int level = 0;           ///< headings: 1 to 6; list items: the indentation, from 0
    std::string marker = {}; ///< list items: "•" or a number with its dot
    std::vector<std::vector<std::string>> rows = {}; ///< tables: the cells of each line

    bool operator==(const MarkdownBlock&) const = default;

    /// Never fails: what isn't Markdown becomes a paragraph.
    static std::vector<MarkdownBlock> parse(std::string_view text);
};

} // namespace lavena
