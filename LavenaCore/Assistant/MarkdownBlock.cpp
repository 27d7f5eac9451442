#include "LavenaCore/Assistant/MarkdownBlock.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace lavena {

namespace {

using Kind = MarkdownBlock::Kind;

std::string trimmed(std::string_view text) {
    return std::string(platform::text::trimmed(text, platform::text::Space::blanks));
}

std::optional<MarkdownBlock> heading(std::string_view line) {
    const std::size_t level = std::min(line.find_first_not_of('#'), line.size());
    if (level < 1 || level > 6 || !line.substr(level).starts_with(' ')) return std::nullopt;
    return MarkdownBlock{Kind::heading, trimmed(line.substr(level)), static_cast<int>(level)};
}

std::optional<MarkdownBlock> listItem(std::string_view line) {
    const std::size_t spaces = std::min(line.find_first_not_of(' '), line.size());
    // Each level of indentation has two spaces.
    const int indent = static_cast<int>(spaces / 2);
    line.remove_prefix(spaces);
    for (const std::string_view bullet : {"- ", "* ", "• ", "+ "})
        if (line.starts_with(bullet))
            return MarkdownBlock{Kind::listItem, std::string(line.substr(bullet.size())), indent, "•"};

    // A numbered item begins with up to three digits, and then ". " or ") ".
    std::size_t end = 0;
    for (int digits = 0; digits < 3 && end < line.size(); ++digits) {
        std::size_t next = end;
        if (!platform::codepoints::isNumber(platform::utf8::next(line, next))) break;
        end = next;
    }
    const std::string_view rest = line.substr(end);
    if (end == 0 || !(rest.starts_with(". ") || rest.starts_with(") "))) return std::nullopt;
    return MarkdownBlock{Kind::listItem, std::string(rest.substr(2)), indent,
                         std::string(line.substr(0, end)) + "."};
}

/// Recognises the line between a table's header and its body, such as "|---|---|".
bool isSeparator(std::string_view line) {
    return line.find_first_not_of("| ") != line.npos && line.find_first_not_of("-:| ") == line.npos;
}

std::vector<std::string> cells(std::string_view line) {
    std::vector<std::string> cells;
    for (const std::string_view piece : platform::text::split(line, "|")) cells.push_back(trimmed(piece));
    if (cells.front().empty()) cells.erase(cells.begin());
    if (!cells.empty() && cells.back().empty()) cells.pop_back();
    return cells;
}

class Parser {
public:
    std::vector<MarkdownBlock> parse(std::string_view text) {
        for (const std::string_view line : platform::text::split(text, "\n")) addLine(line);
        if (code_) endCode();
        endTable();
        endParagraph();
        return std::move(blocks_);
    }

private:
    void addLine(std::string_view line) {
        const std::string indented = platform::text::replacing(line, "\t", "    ");
        const std::string content = trimmed(indented);
        const bool isFence = content.starts_with("```");
        if (code_ && isFence) {
            endCode();
        } else if (code_) {
            code_->push_back(line);
        } else if (isFence) {
            endParagraph();
            endTable();
            code_.emplace();
        } else if (content.starts_with('|')) {
            endParagraph();
            if (!isSeparator(content)) rows_.push_back(cells(content));
        } else {
            endTable();
            if (auto block = singleLine(indented, content)) {
                endParagraph();
                blocks_.push_back(*std::move(block));
            } else if (content.empty()) {
                endParagraph();
            } else {
                paragraph_.push_back(content);
            }
        }
    }

    /// Returns the block if it is of a kind that takes up exactly one line. `content` is the line without its
    /// indentation.
    static std::optional<MarkdownBlock> singleLine(std::string_view indented, std::string_view content) {
        if (auto block = heading(content)) return block;
        if (content == "---" || content == "***" || content == "___") return MarkdownBlock{Kind::rule};
        if (content.starts_with('>')) return MarkdownBlock{Kind::quote, trimmed(content.substr(1))};
        return listItem(indented);
    }

    void endCode() {
        blocks_.push_back({Kind::code, platform::text::joined(*code_, "\n")});
        code_.reset();
    }
    void endTable() {
        if (!rows_.empty()) blocks_.push_back({.kind = Kind::table, .rows = std::exchange(rows_, {})});
    }
    void endParagraph() {
        if (!paragraph_.empty())
            blocks_.push_back({Kind::paragraph, platform::text::joined(std::exchange(paragraph_, {}), "\n")});
    }

    std::vector<MarkdownBlock> blocks_;
    std::vector<std::string> paragraph_;
    std::vector<std::vector<std::string>> rows_;
    std::optional<std::vector<std::string_view>> code_; ///< the lines of the open code block, if any
};

} // namespace

std::vector<MarkdownBlock> MarkdownBlock::parse(std::string_view text) { return Parser().parse(text); }

} // namespace lavena
