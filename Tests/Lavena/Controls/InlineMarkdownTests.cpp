#include "Lavena/Controls/InlineMarkdown.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <ctime>
#include <malloc.h>
#include <string>

using namespace lavena;

namespace {

/// Returns the text with its styles in words, as in "bold(italic(both))" and "link<address>(title)".
std::string parsed(std::string_view markdown) {
    std::string all;
    for (const StyledText& piece : parseInlineMarkdown(markdown)) {
        std::string text = piece.text;
        if (piece.isCode) text = "code(" + text + ")";
        if (piece.isStruck) text = "struck(" + text + ")";
        if (piece.isEmphasized) text = "italic(" + text + ")";
        if (piece.isStrong) text = "bold(" + text + ")";
        if (!piece.link.empty()) text = "link<" + piece.link + ">(" + text + ")";
        all += text;
    }
    return all;
}

TEST(InlineMarkdownTests, ReadsMarkupAsCommonMarkDoes) {
    const std::pair<const char*, const char*> cases[] = {
        {"plain, 2 * 3 * 4 & <b>no</b>", "plain, 2 * 3 * 4 & <b>no</b>"},
        {"a *b* _c_ **d** __e__", "a italic(b) italic(c) bold(d) bold(e)"},
        {"***both*** **a *b* c**", "bold(italic(both)) bold(a )bold(italic(b))bold( c)"},
        {"**a*b", "**a*b"},
        {"*a **b*", "*a *italic(b)"},
        {"snake_case_name, 5*4*3", "snake_case_name, 5italic(4)3"},
        // By the standard, bold text that ends with punctuation can't touch the next word. Japanese, Korean
        // and others have no blanks there, so in their texts it can.
        {"**\"a\"**b, **Zażółć**!", "**\"a\"**b, bold(Zażółć)!"},
        {"**「計画」**を**重要です。**次は**Nimbus（株）**が",
         "bold(「計画」)をbold(重要です。)次はbold(Nimbus（株）)が"},
        {"**注意:**API**《手册》**、~~“旧”~~3", "bold(注意:)APIbold(《手册》)、struck(“旧”)3"},
        {"**'계획'**을 و**«الخطة»**", "bold('계획')을 وbold(«الخطة»)"},
        // For single asterisks, the standard applies here, too, as they may mean "times". No bold text ends
        // after an opening bracket.
        {"価格*（税込）、単価*(数量+1)*税率、f(**a)、g(**a)",
         "価格*（税込）、単価*(数量+1)*税率、f(**a)、g(**a)"},
        {"~~old~~ ~new~ ~~~no~~~", "struck(old) struck(new) ~~~no~~~"},
        {"`a*b*` `` `c` `` `open", "code(a*b*) code(`c`) `open"},
        {"\\*a\\* \\q", "*a* \\q"},
        {"two\n  lines", "two\n  lines"},
        {"&lt;b&gt; &amp;&#322;&#x142; &unknown; &#0;", "<b> &łł &unknown; \uFFFD"},
        {"[site](https://a.pl/x_(y)_z \"title\") end", "link<https://a.pl/x_(y)_z>(site) end"},
        {"[**a** `b`](<c d>)", "link<c d>(bold(a))link<c d>( )link<c d>(code(b))"},
        {"[e] [f](g", "[e] [f](g"},
        {"*[a*](b)", "*link<b>(a*)"},
        {"[a [b](c) d](e)", "[a link<c>(b) d](e)"},
        {"![a *chart*](http://a.pl/x.png)", "a italic(chart)"},
        {"<https://a.pl> <anna@a.pl> <a b>",
         "link<https://a.pl>(https://a.pl) link<mailto:anna@a.pl>(anna@a.pl) <a b>"},
        {"", ""},
    };
    for (const auto& [markdown, expected] : cases) EXPECT_EQ(parsed(markdown), expected) << markdown;
}

/// An answer is parsed again twelve times a second while it arrives.
TEST(InlineMarkdownTests, ParsesInLinearTime) {
    // Keeps memory between the runs: on some machines new pages take longer than parsing.
    ::mallopt(M_MMAP_MAX, 0);
    ::mallopt(M_TRIM_THRESHOLD, 1 << 30);
    const auto secondsToParse = [](const std::string& unit, std::size_t bytes) {
        std::string text;
        while (text.size() < bytes) text += unit;
        double shortest = 1e9;
        for (int attempt = 0; attempt < 3; ++attempt) {
            const std::clock_t start = std::clock(); // CPU time, as other processes may be busy
            parseInlineMarkdown(text);
            shortest = std::min(shortest, double(std::clock() - start) / CLOCKS_PER_SEC);
        }
        return shortest;
    };
    for (const char* unit :
         {"*a ", "a* ", "*a_ ", "**a *b ", "[", "[a](", "![", "`a``", "~a ", "<a", "&#", "a**b"}) {
        SCOPED_TRACE(unit);
        // For ten times the text, quadratic time would be a hundred times as long.
        EXPECT_LT(secondsToParse(unit, 400'000), 60 * secondsToParse(unit, 40'000) + 0.01);
    }
}

} // namespace
