#include "LavenaCore/Assistant/MarkdownBlock.h"

#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using namespace lavena;

namespace {

/// Returns the blocks in short form, such as "h1(text) code(text) quote(text) p(text) rule". "li2:•(text)" is
/// a list item at level 2 with the marker "•". "table(2:a;b/1:c)" is a table of two rows: one with two cells,
/// "a" and "b", and one with a single cell.
std::string parsed(std::string_view text) {
    std::vector<std::string> blocks;
    for (const MarkdownBlock& block : MarkdownBlock::parse(text)) {
        switch (block.kind) {
        case MarkdownBlock::Kind::heading:
            blocks.push_back(fmt::format("h{}({})", block.level, block.text));
            break;
        case MarkdownBlock::Kind::listItem:
            blocks.push_back(fmt::format("li{}:{}({})", block.level, block.marker, block.text));
            break;
        case MarkdownBlock::Kind::table: {
            std::vector<std::string> rows;
            for (const auto& cells : block.rows)
                rows.push_back(std::to_string(cells.size()) + ":" + platform::text::joined(cells, ";"));
            blocks.push_back("table(" + platform::text::joined(rows, "/") + ")");
            break;
        }
        case MarkdownBlock::Kind::code:
            blocks.push_back("code(" + block.text + ")");
            break;
        case MarkdownBlock::Kind::quote:
            blocks.push_back("quote(" + block.text + ")");
            break;
        case MarkdownBlock::Kind::paragraph:
            blocks.push_back("p(" + block.text + ")");
            break;
        case MarkdownBlock::Kind::rule:
            blocks.push_back("rule");
        }
    }
    return platform::text::joined(blocks, " ");
}

TEST(MarkdownBlockTests, SplitsAnAnswerIntoBlocks) {
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {" \n\t\n", ""},
        {"# A\n#B\n####### C\n#\n###### D #", "h1(A) p(#B\n####### C\n#) h6(D #)"},
        {"a\n b \n\nc", "p(a\nb) p(c)"},
        {"a\n- b  \n* c\n+ d\n• e", "p(a) li0:•(b  ) li0:•(c) li0:•(d) li0:•(e)"},
        {"    1) a\n\t* b\n   12. c\n1234. d\n٣. e\n1.f",
         "li2:1.(a) li2:•(b) li1:12.(c) p(1234. d) li0:٣.(e) p(1.f)"},
        // Before each row of a table stands the number of its cells.
        {"|a|b|\n|:--|--:|\n| c | |\n|\n| |\n||d\ne", "table(2:a;b/2:c;/0:/1:/2:;d) p(e)"},
        {"a\n|b|\n|---|", "p(a) table(1:b)"},
        {"a\n``` c++\n\tx\n  | y\n\n ```` end\nb", "p(a) code(\tx\n  | y\n) p(b)"},
        {"|a|\n```\n# b\n", "table(1:a) code(# b\n)"},
        {"```\n```", "code()"},
        {"a\n---\n***\n___\n----\n- - -", "p(a) rule rule rule p(----) li0:•(- -)"},
        {">a\n> b\nc", "quote(a) quote(b) p(c)"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(parsed(text), expected) << text;
}

} // namespace
