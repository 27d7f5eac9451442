#include "Lavena/Controls/MarkdownRow.h"

#include "Lavena/Controls/Label.h"
#include "Tests/Lavena/OffscreenApplication.h"

#include <gmock/gmock.h>

#include <QImage>
#include <QPainter>
#include <QTextBlock>
#include <QTextTable>

#include <string>

using namespace lavena;
using testing::ElementsAre;

namespace {

class MarkdownRowTests : public testing::Test {
protected:
    MarkdownRowTests() { test::offscreenApplication(); }

    static std::vector<TextColumn::Row> rows(std::string_view markdown) {
        std::vector<TextColumn::Row> rows;
        const auto blocks = MarkdownBlock::parse(markdown);
        const auto directions = directionsOf(blocks);
        for (std::size_t i = 0; i < blocks.size(); ++i) rows.push_back(markdownRow(blocks[i], directions[i]));
        return rows;
    }
    /// Returns the format of the first letter of a word.
    static QTextCharFormat formatOf(const char* word, const TextColumn::Row& row) {
        QTextCursor cursor(row.text.get());
        cursor.setPosition(int(row.text->toPlainText().indexOf(word)) + 1); // behind that letter
        return cursor.charFormat();
    }
};

TEST_F(MarkdownRowTests, FormatsEachKindOfBlock) {
    const auto all = rows("# Big\n"
                          "### Small\n"
                          "1) *one*\n"
                          "    - two\n"
                          "```\n*code*\n```\n"
                          "> said\n"
                          "---\n"
                          "two\nlines");
    std::vector<std::string> texts;
    for (const auto& row : all) texts.push_back(row.text->toPlainText().toStdString());
    EXPECT_THAT(texts, ElementsAre("Big", "Small", "1.\tone", "•\ttwo", "*code*", "said", "", "two\nlines"));
    const auto &big = all[0], &small = all[1], &numbered = all[2], &indented = all[3], &quotation = all[5];
    EXPECT_GT(formatOf("Big", big).fontPointSize(), formatOf("Small", small).fontPointSize());
    EXPECT_GE(formatOf("Small", small).fontWeight(), QFont::DemiBold);
    EXPECT_TRUE(formatOf("one", numbered).fontItalic());
    EXPECT_EQ(numbered.margins.left(), 0);
    EXPECT_EQ(indented.margins.left(), 2 * rows("  - two")[0].margins.left()) << "indented twice as far";
    EXPECT_TRUE(formatOf("said", quotation).fontItalic());
}

TEST_F(MarkdownRowTests, ListMarkersFollowTheReadingDirection) {
    constexpr int width = 200;
    for (const char* item : {"- first", "1. שלום", "- **مرحبا**"}) {
        const auto row = std::move(rows(item).front());
        row.text->setTextWidth(width);
        row.text->size(); // lays it out
        const QTextBlock line = row.text->firstBlock();
        const QRectF place = line.layout()->lineAt(0).naturalTextRect().translated(line.layout()->position());
        if (line.textDirection() == Qt::RightToLeft)
            EXPECT_NEAR(place.right(), width, 1) << item;
        else
            EXPECT_NEAR(place.left(), 0, 1) << item;
    }
}

TEST_F(MarkdownRowTests, FirstWordDoesNotDecideTheReadingDirection) {
    const auto direction = [](std::string_view markdown) {
        return rows(markdown).front().text->firstBlock().textDirection();
    };
    for (const char* text :
         {"API לא עובד היום.", "- **Nimbus** ترسل العقد الجديد", "# עברית and much English",
          "https://example.org/status ראו כאן", "- GitHub\n- דני כהן", "- `kubectl get pods` يعرض الحاويات"})
        EXPECT_EQ(direction(text), Qt::RightToLeft) << text;
    for (const std::string& text :
         {std::string("\"Hello\" is שלום 👋."), std::string("שלום is what they say there."),
          "Recording: " + isolated("API לא עובד היום")})
        EXPECT_EQ(direction(text), Qt::LeftToRight) << text;
}

TEST_F(MarkdownRowTests, TableRowsMayLackCells) {
    const auto all = rows("| **A** | B |\n"
                          "|--|--|\n"
                          "| 1 |\n"
                          "| 2 | a \\| b | 4 |");
    ASSERT_EQ(all.size(), 1u);
    const auto* table = dynamic_cast<QTextTable*>(all[0].text->rootFrame()->childFrames().value(0));
    ASSERT_TRUE(table);
    EXPECT_EQ(table->rows(), 3);
    EXPECT_GE(table->cellAt(0, 1).firstCursorPosition().block().begin().fragment().charFormat().fontWeight(),
              QFont::DemiBold);
    const QString firstTwoLines = all[0].clipboardText.section('\n', 0, 1);
    EXPECT_EQ(firstTwoLines, "A\tB\n1");
}

constexpr const char* tableWithLongName =
    "| Who | What |\n|--|--|\n| Featherstonehaugh | A table of numbers |";

TEST_F(MarkdownRowTests, TablesKeepWordsWhole) {
    const auto table = std::move(rows(tableWithLongName).front());
    table.text->setTextWidth(1); // the table becomes wider than that, as wide as its longest words
    const QString longestWords = "Featherstonehaugh"
                                 "numbers"; // of the two columns
    EXPECT_GT(table.text->size().width(),
              QFontMetricsF(table.text->defaultFont()).horizontalAdvance(longestWords));
}

TEST_F(MarkdownRowTests, TablesInANarrowWindowBreakWordsInsteadOfCuttingThemOff) {
    struct Window : TextColumn {
        explicit Window(int width) {
            resize(width, 400);
            show();
            reset();
        }
        std::size_t count() const override { return 1; }
        Row row(std::size_t) const override { return std::move(rows(tableWithLongName).front()); }
        int estimatedHeight(std::size_t, int) const override { return 50; }
        int tableHeight() const { return boxOf(0).height(); }
    };
    const double lineHeight = QFontMetricsF(rows(tableWithLongName).front().text->defaultFont()).height();
    EXPECT_GT(Window(100).tableHeight(), Window(1000).tableHeight() + 2 * lineHeight);
}

/// Answers are drawn while they arrive. Whatever is missing, that must not crash.
TEST_F(MarkdownRowTests, DrawsIncompleteMarkdown) {
    const std::string whole = "## He*a*d\n\n"
                              "- a [link](https://a.pl \"t\") and **bold ~~x~~**\n"
                              "  1. `code`\n\n"
                              "| A | B |\n|:-|-:|\n| *1* | [2](x) |\n\n"
                              "```cpp\nint i;\n```\n"
                              "> q\n***\n"
                              "Zażółć 👩‍👩‍👧 end";
    QImage image(300, 300, QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&image);
    for (std::size_t length = 0; length <= whole.size(); ++length)
        for (const auto& row : rows(std::string_view(whole).substr(0, length))) {
            row.text->setTextWidth(1 + double(length % 300)); // each time in another width
            row.text->drawContents(&painter);
            if (row.drawBackground) row.drawBackground(painter, {{}, row.text->size()});
        }
}

} // namespace
