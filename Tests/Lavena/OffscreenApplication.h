#pragma once

#include <QApplication>

namespace test {

/// The one QApplication of a test program, on a screen that nobody sees.
inline QApplication& offscreenApplication() {
    static QApplication* const application = [] {
        static int count = 3;
        static char name[] = "tests", option[] = "-platform", platform[] = "offscreen";
        static char* arguments[] = {name, option, platform, nullptr};
        return new QApplication(count, arguments);
    }();
    return *application;
}

} // namespace test
