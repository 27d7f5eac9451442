#include "Lavena/Controls/TrayIcon.h"

#include "LavenaCore/Settings/LavenaSettings.h"
#include "Platform/System/Files.h"
#include "Tests/Lavena/OffscreenApplication.h"
#include "Tests/Support/Environment.h"

#include <QPainter>

#include <gmock/gmock.h>

#include <set>

using namespace lavena::MenuBarIcon;

namespace {

constexpr int side = 22; // on most panels

QImage onPanel(const QIcon& icon, const QColor& panel) {
    QImage image(side, side, QImage::Format_RGB32);
    image.fill(panel);
    QPainter(&image).drawPixmap(0, 0, icon.pixmap(side));
    return image;
}

/// Returns how many pixels stand out against the panel.
int visiblePixels(const QImage& image, const QColor& panel) {
    int count = 0;
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x)
            if (std::abs(qGray(image.pixel(x, y)) - qGray(panel.rgb())) > 60) ++count;
    return count;
}

TEST(TrayIconTests, EveryStateIsVisibleOnEveryPanel) {
    test::offscreenApplication();
    for (const char* desktop : {"GNOME", "KDE"}) {
        const test::ScopedEnvironment environment("XDG_CURRENT_DESKTOP", desktop);
        for (const std::string& style : lavena::LavenaSettings::menuBarIcons())
            for (const Indicator indicator : choices(style)) { // the ways to show a recording
                SCOPED_TRACE(desktop + (" " + style) + " " + std::string(rawValue(indicator)));
                std::set<std::vector<uchar>> picturesOnBlack;
                for (const Badge state : {Badge::none, Badge::busy, Badge::recording}) {
                    const QIcon icon = image(style, state, indicator);
                    for (const QColor panel : {Qt::black, Qt::white}) {
                        const QImage shown = onPanel(icon, panel);
                        EXPECT_GE(visiblePixels(shown, panel), 20);
                        if (panel == Qt::black)
                            picturesOnBlack.emplace(shown.constBits(),
                                                    shown.constBits() + shown.sizeInBytes());
                    }
                }
                EXPECT_EQ(picturesOnBlack.size(), 3u) << "each state needs a picture of its own";
            }
    }
}

/// On a new Debian 13, KDE has a dark panel, but light windows.
TEST(TrayIconTests, IsWhiteOnADarkPanelOfKde) {
    test::offscreenApplication();
    const platform::TemporaryFolder folder("panel");
    const test::ScopedEnvironment desktop("XDG_CURRENT_DESKTOP", "KDE"),
        configuration("XDG_CONFIG_HOME", folder.path().string());
    const auto isWhite = [] {
        const QImage icon = image("wave", Badge::none, Indicator::tint).pixmap(side).toImage();
        return icon.pixelColor(side / 2, side / 2).lightness() > 128;
    };
    EXPECT_FALSE(isWhite());
    platform::files::createFolder(folder.path() / "kdedefaults");
    platform::files::write(folder.path() / "kdedefaults/plasmarc", "[Theme]\nname=breeze-dark\n");
    EXPECT_TRUE(isWhite());
    // The user's own choice takes precedence over the default.
    platform::files::write(folder.path() / "plasmarc", "[Theme]\nname=breeze-light\n");
    EXPECT_FALSE(isWhite());
}

} // namespace
