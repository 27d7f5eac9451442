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

/// Rows of different lengths, which are all estimated to be equally high.
class Lines : public TextColumn {
public:
    explicit Lines(std::size_t rows) {
        for (std::size_t i = 0; i < rows; ++i) texts.push_back(text(i * 7 % 50));
        resize(300, 400);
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
        inserted(index);
    }
    void setLast(const std::string& text) {
        texts.back() = text;
        replaced(texts.size() - 1);
    }
    using TextColumn::restyled;

    /// Returns the row at the upper edge, and its position.
    std::pair<std::string, int> read() const { return {texts[firstVisible()], boxOf(firstVisible()).top()}; }

    std::size_t count() const override { return texts.size(); }
    std::vector<std::string> texts;
    mutable std::size_t laidOut = 0;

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
    Lines lines(100000);
    EXPECT_TRUE(lines.isAtEnd());
    lines.verticalScrollBar()->setValue(lines.verticalScrollBar()->maximum() / 2);
    lines.resize(500, 400);
    lines.insert(5, "New");
    EXPECT_LT(lines.laidOut, 200u);
}

TEST_F(TextColumnTests, ChangesDoNotMoveTheVisibleText) {
    Lines lines(500);
    QScrollBar& bar = *lines.verticalScrollBar();
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        // A short scroll over rows with an estimated height moves the text by exactly that distance.
        if (i % 10 == 0) bar.setValue(int(random() % unsigned(bar.maximum())));
        const std::size_t row = (lines.firstVisible() + lines.visibleEnd()) / 2;
        const int before = lines.boxOf(row).top(), way = int(random() % 60) - 30;
        if (bar.value() + way <= 0 || bar.value() + way >= bar.maximum()) continue;
        bar.setValue(bar.value() + way);
        ASSERT_EQ(lines.boxOf(row).top(), before - way);

        if (lines.isAtEnd()) continue;
        const auto read = lines.read();
        lines.insert(random() % (lines.firstVisible() + 1), Lines::text(random() % 30));
        lines.insert(lines.count(), Lines::text(random() % 30));
        lines.setLast(Lines::text(40));
        lines.restyled();
        ASSERT_EQ(lines.read(), read);
    }

    lines.scrollToEnd();
    for (int i = 0; i < 20; ++i) {
        lines.insert(random() % lines.count(), Lines::text(random() % 30));
        lines.setLast(Lines::text(random() % 100));
        lines.resize(200 + int(random() % 300), 400);
        ASSERT_TRUE(lines.isAtEnd());
        ASSERT_EQ(lines.boxOf(lines.count() - 1).bottom() + 1, lines.viewport()->height());
    }
}

TEST_F(TextColumnTests, SelectsAcrossRowsAndKeepsTheSelection) {
    Lines lines(0);
    for (const char* text : {"First *one*", "second", "third"}) lines.insert(lines.count(), text);
    const auto inRow = [&](std::size_t row, int x) { return QPoint(x, lines.boxOf(row).bottom() - 3); };
    drag(lines, inRow(0, 0), inRow(2, 290));
    EXPECT_EQ(lines.selectedText(), "First one\n\nsecond\n\nthird");

    drag(lines, inRow(2, 290), inRow(1, 0)); // backwards
    lines.insert(0, "before");
    lines.setLast("third, and more");
    EXPECT_EQ(lines.selectedText(), "second\n\nthird");

    mouse(lines, QEvent::MouseButtonDblClick, inRow(1, 5));
    EXPECT_EQ(lines.selectedText(), "First");
    mouse(lines, QEvent::MouseButtonPress, inRow(1, 5));
    EXPECT_EQ(lines.selectedText(), "First one");
    mouse(lines, QEvent::MouseButtonRelease, inRow(1, 5));

    // While the button is down, the text under the pointer doesn't move.
    mouse(lines, QEvent::MouseButtonPress, inRow(1, 0));
    const auto read = lines.read();
    for (int i = 0; i < 40; ++i) lines.insert(lines.count(), Lines::text(20));
    EXPECT_EQ(lines.read(), read);
    mouse(lines, QEvent::MouseButtonRelease, inRow(1, 0));
    EXPECT_TRUE(lines.isAtEnd()); // it was only a click
}

TEST_F(TextColumnTests, LinksAreFollowedByMouseAndKeyboard) {
    Lines lines(0);
    for (const char* text :
         {"[a *b*](https://a.pl/x?y=1&z=2)", "[no](file:///etc/passwd) [no](javascript:x)", "<anna@a.pl>"})
        lines.insert(lines.count(), text);
    std::vector<std::string> followed;
    lines.onLink = [&](const QString& address) { followed.push_back(address.toStdString()); };
    for (std::size_t row = 0; row < 3; ++row) {
        const QPoint place(8, lines.boxOf(row).bottom() - 5);
        mouse(lines, QEvent::MouseButtonPress, place);
        mouse(lines, QEvent::MouseButtonRelease, place);
    }
    const std::vector<std::string> links{"https://a.pl/x?y=1&z=2", "mailto:anna@a.pl"};
    EXPECT_EQ(followed, links);

    followed.clear();
    lines.setFocus();
    for (const int key : {Qt::Key_Tab, Qt::Key_Return, Qt::Key_Tab, Qt::Key_Return}) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
        QApplication::sendEvent(&lines, &event);
    }
    EXPECT_EQ(followed, links);
}

} // namespace
