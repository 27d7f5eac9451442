#pragma once

#include <QApplication>
#include <QFont>

namespace test {

/// Returns the only QApplication of a test program, on an invisible screen. Its scale and font size are
/// always the same; the font is this computer's.
inline QApplication& offscreenApplication() {
    static QApplication* const application = [] {
        static int count = 3;
        static char name[] = "tests", option[] = "-platform", platform[] = "offscreen";
        static char* arguments[] = {name, option, platform, nullptr};
        auto* result = new QApplication(count, arguments);
        QFont font = QApplication::font();
        font.setPointSizeF(10.5);
        QApplication::setFont(font);
        return result;
    }();
    return *application;
}

} // namespace test
