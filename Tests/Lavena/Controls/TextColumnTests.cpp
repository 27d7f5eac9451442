#include "Lavena/Controls/TextColumn.h"

#include "Lavena/Controls/MarkdownRow.h"
#include "Tests/Lavena/OffscreenApplication.h"

#include <gmock/gmock.h>

#include <QMouseEvent>
#include <QScrollBar>
#include <QTextCursor>

#include <random>
#include <string>
#include <vector>

using namespace lavena;

namespace {

/// A column of rows with different heights. Until a row is laid out, it is estimated to be 50 pixels high.
class Column : public TextColumn {
public:
    static constexpr int initialWidth = 300;
    explicit Column(std::size_t rows) {
        for (std::size_t i = 0; i < rows; ++i) texts.push_back(text(i * 7 % 50)); // up to 49 words, mixed
        resize(initialWidth, 400);
        show();
        reset();
    }
    static std::string text(std::size_t words) {
        std::string text = "Row";
        for (std::size_t i = 0; i < words; ++i) text += " word" + std::to_string(i);
        return text;
    }

    void insert(std::size_t index, const std::string& text) {
        texts.insert(texts.begin() + std::ptrdiff_t(index), text);
        insertRow(index);
    }
    void setLast(const std::string& text) {
        texts.back() = text;
        reloadRowsFrom(texts.size() - 1);
    }
    using TextColumn::restyleRows;

    /// Returns points on a row with a single line of text: before, on and behind its letters.
    QPoint beginOf(std::size_t row) const { return {0, boxOf(row).bottom() - 5}; }
    QPoint firstLetterOf(std::size_t row) const { return beginOf(row) + QPoint(5, 0); }
    QPoint endOf(std::size_t row) const { return beginOf(row) + QPoint(initialWidth - 10, 0); }
    /// Returns the text of the first visible row, and the position of its upper edge.
    std::pair<std::string, int> topTextAndPosition() const {
        return {texts[firstVisible()], boxOf(firstVisible()).top()};
    }

    std::size_t count() const override { return texts.size(); }
    std::vector<std::string> texts;
    mutable std::size_t laidOut = 0; ///< how often a row was laid out

private:
    Row row(std::size_t index) const override {
        ++laidOut;
        return markdownRow({.text = texts[index]}, Qt::LeftToRight);
    }
    int estimatedHeight(std::size_t, int) const override { return 50; }
};

class TextColumnTests : public testing::Test {
protected:
    TextColumnTests() { test::offscreenApplication(); }

    static void mouse(TextColumn& column, QEvent::Type type, QPoint at,
                      Qt::KeyboardModifiers modifiers = {}) {
        const bool isMove = type == QEvent::MouseMove;
        QMouseEvent event(type, at, column.viewport()->mapToGlobal(at),
                          isMove ? Qt::NoButton : Qt::LeftButton,
                          type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, modifiers);
        QApplication::sendEvent(column.viewport(), &event);
    }
    static void drag(TextColumn& column, QPoint from, QPoint to) {
        mouse(column, QEvent::MouseButtonPress, from);
        mouse(column, QEvent::MouseMove, to);
        mouse(column, QEvent::MouseButtonRelease, to);
    }
};

TEST_F(TextColumnTests, LaysOutOnlyVisibleRows) {
    Column column(100000);
    EXPECT_TRUE(column.isAtEnd());
    column.verticalScrollBar()->setValue(column.verticalScrollBar()->maximum() / 2);
    column.resize(500, 400);
    column.insert(5, "New");
    EXPECT_LT(column.laidOut, 200u);
}

TEST_F(TextColumnTests, ChangesDoNotMoveTheVisibleText) {
    Column column(500);
    QScrollBar& bar = *column.verticalScrollBar();
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        const bool jumps = i % 10 == 0;
        if (jumps) bar.setValue(int(random() % unsigned(bar.maximum())));

        // Scrolling by some pixels moves the text by as many, also past rows that weren't laid out before.
        const std::size_t row = (column.firstVisible() + column.visibleEnd()) / 2;
        const int before = column.boxOf(row).top(), distance = int(random() % 60) - 30;
        if (bar.value() + distance <= 0 || bar.value() + distance >= bar.maximum()) continue;
        bar.setValue(bar.value() + distance);
        ASSERT_EQ(column.boxOf(row).top(), before - distance);

        // Changes above and below the visible rows don't move them.
        if (column.isAtEnd()) continue;
        const auto topBefore = column.topTextAndPosition();
        column.insert(random() % (column.firstVisible() + 1), Column::text(random() % 30));
        column.insert(column.count(), Column::text(random() % 30));
        column.setLast(Column::text(40));
        column.restyleRows();
        ASSERT_EQ(column.topTextAndPosition(), topBefore);
    }

    // At the end, the last row stays at the lower edge.
    column.scrollToEnd();
    for (int i = 0; i < 20; ++i) {
        column.insert(random() % column.count(), Column::text(random() % 30));
        column.setLast(Column::text(random() % 100));
        column.resize(200 + int(random() % 300), 400);
        ASSERT_TRUE(column.isAtEnd());
        ASSERT_EQ(column.boxOf(column.count() - 1).bottom() + 1, column.viewport()->height());
    }
}

TEST_F(TextColumnTests, SelectsAcrossRowsAndKeepsTheSelection) {
    Column column(0);
    for (const char* text : {"First *one*", "second", "third"}) column.insert(column.count(), text);
    drag(column, column.beginOf(0), column.endOf(2));
    EXPECT_EQ(column.selectedText(), "First one\n\nsecond\n\nthird");

    drag(column, column.endOf(2), column.beginOf(1)); // backwards
    column.insert(0, "before");
    column.setLast("third, and more");
    EXPECT_EQ(column.selectedText(), "second\n\nthird");

    const QPoint firstWord = column.firstLetterOf(1);
    mouse(column, QEvent::MouseButtonDblClick, firstWord);
    EXPECT_EQ(column.selectedText(), "First");
    mouse(column, QEvent::MouseButtonPress, firstWord); // a triple click selects the row
    EXPECT_EQ(column.selectedText(), "First one");
    mouse(column, QEvent::MouseButtonRelease, firstWord);

    // While the button is down, the text under the pointer doesn't move.
    const QPoint pointer = column.beginOf(1);
    mouse(column, QEvent::MouseButtonPress, pointer);
    const auto topBefore = column.topTextAndPosition();
    for (int i = 0; i < 40; ++i) column.insert(column.count(), Column::text(20));
    EXPECT_EQ(column.topTextAndPosition(), topBefore);
    mouse(column, QEvent::MouseButtonRelease, pointer);
    EXPECT_TRUE(column.isAtEnd()) << "after a mere click, the column follows the new rows again";
}

TEST_F(TextColumnTests, LinksAreFollowedByMouseAndKeyboard) {
    Column column(0);
    for (const char* text : {"[this *page*](https://a.pl/x?y=1&z=2)",
                             "[file](file:///etc/passwd) [script](javascript:x)", "<anna@a.pl>"})
        column.insert(column.count(), text);
    std::vector<std::string> followed;
    column.onLink = [&](const QString& address) { followed.push_back(address.toStdString()); };
    for (std::size_t row = 0; row < 3; ++row) {
        mouse(column, QEvent::MouseButtonPress, column.firstLetterOf(row));
        mouse(column, QEvent::MouseButtonRelease, column.firstLetterOf(row));
    }
    const std::vector<std::string> safeLinks{"https://a.pl/x?y=1&z=2", "mailto:anna@a.pl"};
    EXPECT_EQ(followed, safeLinks);

    followed.clear();
    column.setFocus();
    for (const int key : {Qt::Key_Tab, Qt::Key_Return, Qt::Key_Tab, Qt::Key_Return}) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
        QApplication::sendEvent(&column, &event);
    }
    EXPECT_EQ(followed, safeLinks);
}

} // namespace
