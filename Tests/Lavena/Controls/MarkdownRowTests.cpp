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
    static QTextCharFormat formatAt(const TextColumn::Row& row, int letter) {
        QTextCursor cursor(row.text.get());
        cursor.setPosition(letter + 1);
        return cursor.charFormat();
    }
};

TEST_F(MarkdownRowTests, FormatsEachKindOfBlock) {
    const auto all = rows("# Big\n### Small\n1) *one*\n    - two\n```\n*raw*\n```\n> said\n---\ntwo\nlines");
    std::vector<std::string> texts;
    for (const auto& row : all) texts.push_back(row.text->toPlainText().toStdString());
    EXPECT_THAT(texts, ElementsAre("Big", "Small", "1.\tone", "•\ttwo", "*raw*", "said", "", "two\nlines"));
    EXPECT_GT(formatAt(all[0], 0).fontPointSize(), formatAt(all[1], 0).fontPointSize());
    EXPECT_GE(formatAt(all[1], 0).fontWeight(), QFont::DemiBold);
    EXPECT_TRUE(formatAt(all[2], 4).fontItalic());
    EXPECT_EQ(all[2].margins.left(), 0);
    EXPECT_EQ(all[3].margins.left(), 2 * rows("  - two")[0].margins.left());
    EXPECT_TRUE(formatAt(all[5], 1).fontItalic());
}

TEST_F(MarkdownRowTests, ListMarkersFollowTheReadingDirection) {
    for (const char* item : {"- first", "1. שלום", "- **مرحبا**"}) {
        const auto row = std::move(rows(item).front());
        row.text->setTextWidth(200);
        row.text->size(); // lays it out
        const QTextBlock line = row.text->firstBlock();
        const QRectF seen = line.layout()->lineAt(0).naturalTextRect().translated(line.layout()->position());
        if (line.textDirection() == Qt::RightToLeft)
            EXPECT_NEAR(seen.right(), 200, 1) << item;
        else
            EXPECT_NEAR(seen.left(), 0, 1) << item;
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
    const auto all = rows("| **A** | B |\n|--|--|\n| 1 |\n| 2 | a \\| b | 4 |");
    ASSERT_EQ(all.size(), 1u);
    const auto* table = dynamic_cast<QTextTable*>(all[0].text->rootFrame()->childFrames().value(0));
    ASSERT_TRUE(table);
    EXPECT_EQ(table->rows(), 3);
    EXPECT_GE(table->cellAt(0, 1).firstCursorPosition().block().begin().fragment().charFormat().fontWeight(),
              QFont::DemiBold);
    EXPECT_EQ(all[0].copied.section('\n', 0, 1), "A\tB\n1");
}

TEST_F(MarkdownRowTests, TablesBreakOnlyWordsThatDoNotFit) {
    struct Table : TextColumn {
        explicit Table(int width) {
            resize(width, 400);
            show();
            reset();
        }
        std::size_t count() const override { return 1; }
        Row row(std::size_t) const override {
            return std::move(
                rows("| Who | What |\n|--|--|\n| Featherstonehaugh | A table of numbers |").front());
        }
        int estimatedHeight(std::size_t, int) const override { return 50; }
    };
    const auto table = Table(1000).row(0);
    const QFontMetricsF metrics(table.text->defaultFont());
    table.text->setTextWidth(1);
    EXPECT_GT(table.text->size().width(), metrics.horizontalAdvance("Featherstonehaughnumbers"));
    // With less room, nothing is cut off at the edge.
    EXPECT_GT(Table(100).boxOf(0).height(), Table(1000).boxOf(0).height() + 2 * metrics.height());
}

/// Answers are drawn while they arrive.
TEST_F(MarkdownRowTests, DrawsIncompleteMarkdown) {
    const std::string whole =
        "## He*a*d\n\n- a [link](https://a.pl \"t\") and **bold ~~x~~**\n  1. `code`\n\n"
        "| A | B |\n|:-|-:|\n| *1* | [2](x) |\n\n```cpp\nint i;\n```\n> q\n***\nZażółć "
        "👩‍👩‍👧 "
        "end";
    QImage image(300, 300, QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&image);
    for (std::size_t length = 0; length <= whole.size(); ++length)
        for (const auto& row : rows(std::string_view(whole).substr(0, length))) {
            row.text->setTextWidth(1 + double(length % 300));
            row.text->drawContents(&painter);
            if (row.drawBackground) row.drawBackground(painter, {{}, row.text->size()});
        }
}

} // namespace
