#pragma once

#include <QApplication>
#include <QFont>

namespace test {

/// The one QApplication of a test program, on a screen that nobody sees. Its scale and the size of its
/// letters are always the same; the letters are this computer's.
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
