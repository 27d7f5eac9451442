#include "Lavena/Controls/TextField.h"

#include "Tests/Lavena/OffscreenApplication.h"

#include <gtest/gtest.h>

#include <QScrollBar>

using namespace lavena;

namespace {

/// Tries many font sizes, because each rounds the height of a line differently.
TEST(TextFieldTests, GrowsWithItsText) {
    test::offscreenApplication();
    constexpr int lines = 5;
    TextField field("Question", {.minimumLines = 1, .maximumLines = lines});
    field.resize(300, field.height());
    field.show();
    for (double points = 7; points <= 20; points += 0.5) {
        QFont font = field.font();
        font.setPointSizeF(points);
        field.setFont(font);
        field.clear();
        for (int line = 1; line <= lines; ++line) {
            if (line > 1) field.insertPlainText("\n");
            field.insertPlainText(line == 2 ? "日本語 ไทย 👩" : "Żółć");
            field.ensureCursorVisible();
            EXPECT_EQ(field.verticalScrollBar()->maximum(), 0)
                << "it scrolls at " << points << " pt, line " << line;
        }
    }
}

TEST(TextFieldTests, AlignsHebrewToTheRightAndUndoesIt) {
    test::offscreenApplication();
    TextField field("Question", {.minimumLines = 1, .maximumLines = 5});
    constexpr int width = 300;
    field.resize(width, field.height());
    field.show();
    const QString text = "API לא עובד";
    for (const QChar letter : text) field.insertPlainText(letter);
    EXPECT_GT(field.cursorRect().x(), width / 2);
    EXPECT_EQ(field.textCursor().position(), text.size());
    while (field.document()->isUndoAvailable()) field.undo();
    EXPECT_LT(field.cursorRect().x(), width / 2);
    field.redo();
    EXPECT_NE(field.text(), "") << "one step must bring back text, not only its alignment";
}

} // namespace
