#include "Lavena/Controls/InlineMarkdown.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <ctime>
#include <malloc.h>
#include <string>

using namespace lavena;

namespace {

/// Returns the text with its styles as "l<address>(...)", "s(...)", "e(...)", "x(...)" and "c(...)", from the
/// outside in.
std::string drawn(std::string_view markdown) {
    std::string all;
    for (const StyledText& piece : parseInlineMarkdown(markdown)) {
        std::string text = piece.text;
        if (piece.isCode) text = "c(" + text + ")";
        if (piece.isStruck) text = "x(" + text + ")";
        if (piece.isEmphasized) text = "e(" + text + ")";
        if (piece.isStrong) text = "s(" + text + ")";
        if (!piece.link.empty()) text = "l<" + piece.link + ">(" + text + ")";
        all += text;
    }
    return all;
}

TEST(InlineMarkdownTests, ReadsMarkupAsCommonMarkDoes) {
    const std::pair<const char*, const char*> cases[] = {
        {"plain, 2 * 3 * 4 & <b>no</b>", "plain, 2 * 3 * 4 & <b>no</b>"},
        {"a *b* _c_ **d** __e__", "a e(b) e(c) s(d) s(e)"},
        {"***both*** **a *b* c**", "s(e(both)) s(a )s(e(b))s( c)"},
        {"**a*b", "**a*b"},
        {"*a **b*", "*a *e(b)"},
        {"snake_case_name, 5*4*3", "snake_case_name, 5e(4)3"},
        {"**\"a\"**b, **Zażółć**!", "**\"a\"**b, s(Zażółć)!"},
        {"**「計画」**を**重要です。**次は**Nimbus（株）**が",
         "s(「計画」)をs(重要です。)次はs(Nimbus（株）)が"},
        {"**注意:**API**《手册》**、~~“旧”~~3", "s(注意:)APIs(《手册》)、x(“旧”)3"},
        {"**'계획'**을 و**«الخطة»**", "s('계획')을 وs(«الخطة»)"},
        {"価格*（税込）、単価*(数量+1)*税率、f(**a)、g(**a)",
         "価格*（税込）、単価*(数量+1)*税率、f(**a)、g(**a)"},
        {"~~old~~ ~new~ ~~~no~~~", "x(old) x(new) ~~~no~~~"},
        {"`a*b*` `` `c` `` `open", "c(a*b*) c(`c`) `open"},
        {"\\*a\\* \\q", "*a* \\q"},
        {"two\n  lines", "two\n  lines"},
        {"&lt;b&gt; &amp;&#322;&#x142; &unknown; &#0;", "<b> &łł &unknown; \uFFFD"},
        {"[site](https://a.pl/x_(y)_z \"title\") end", "l<https://a.pl/x_(y)_z>(site) end"},
        {"[**a** `b`](<c d>) [e] [f](g", "l<c d>(s(a))l<c d>( )l<c d>(c(b)) [e] [f](g"},
        {"*[a*](b)", "*l<b>(a*)"},
        {"[a [b](c) d](e)", "[a l<c>(b) d](e)"},
        {"![a *chart*](http://a.pl/x.png)", "a e(chart)"},
        {"<https://a.pl> <anna@a.pl> <a b>",
         "l<https://a.pl>(https://a.pl) l<mailto:anna@a.pl>(anna@a.pl) <a b>"},
        {"", ""},
    };
    for (const auto& [markdown, expected] : cases) EXPECT_EQ(drawn(markdown), expected) << markdown;
}

/// An answer is parsed again twelve times a second while it arrives.
TEST(InlineMarkdownTests, ParsesInLinearTime) {
    // Keeps memory between the runs: on some machines new pages take longer than parsing.
    ::mallopt(M_MMAP_MAX, 0);
    ::mallopt(M_TRIM_THRESHOLD, 1 << 30);
    const auto seconds = [](const std::string& unit, std::size_t bytes) {
        std::string text;
        while (text.size() < bytes) text += unit;
        double best = 1e9;
        for (int i = 0; i < 3; ++i) {
            const std::clock_t start = std::clock(); // CPU time, as other processes may be busy
            parseInlineMarkdown(text);
            best = std::min(best, double(std::clock() - start) / CLOCKS_PER_SEC);
        }
        return best;
    };
    for (const char* unit :
         {"*a ", "a* ", "*a_ ", "**a *b ", "[", "[a](", "![", "`a``", "~a ", "<a", "&#", "a**b"}) {
        SCOPED_TRACE(unit);
        EXPECT_LT(seconds(unit, 400000), 60 * seconds(unit, 40000) + 0.01);
    }
}

} // namespace
