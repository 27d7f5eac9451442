#include "Lavena/Controls/Style.h"

#include "Lavena/Controls/ControlStyle.h"
#include "Lavena/Controls/DarkMode.h"
#include "Platform/Desktop/Gnome.h"

#include <QApplication>
#include <QFontMetricsF>
#include <QPainter>
#include <QPalette>
#include <QStyleFactory>

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

namespace lavena::Style {

namespace {

/// A colour for light windows, and its counterpart for dark ones.
struct ThemedColour {
    QRgb light, dark;

    QColor of(bool dark) const { return QColor::fromRgb(dark ? this->dark : light); }
};

constexpr ThemedColour surface{0xfafafb, 0x1f2125}, background{0xeeeff2, 0x292b30},
    hairline{0xdcdee3, 0x3a3d44}, text{0x1d1f24, 0xeceef2}, secondaryText{0x5e636b, 0xa0a5ae},
    accent{0x2f6fde, 0x7aa8ff}, onAccent{0xffffff, 0x1d1f24}, recording{0xd5342b, 0xff6b61},
    done{0x2b8a4b, 0x63c986}, warning{0xb66a00, 0xf0a545};

QColor mixed(const QColor& a, const QColor& b, double shareOfB) {
    const auto mix = [shareOfB](float x, float y) { return float(x + (y - x) * shareOfB); };
    return QColor::fromRgbF(mix(a.redF(), b.redF()), mix(a.greenF(), b.greenF()), mix(a.blueF(), b.blueF()));
}

/// Returns the contrast as the eye sees it, from 1 (none) to 21 (black on white). The formula and the limit
/// below are those of the accessibility guidelines WCAG.
double contrast(const QColor& a, const QColor& b) {
    const auto light = [](const QColor& colour) {
        const auto linear = [](double part) {
            return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
        };
        return 0.2126 * linear(colour.redF()) + 0.7152 * linear(colour.greenF()) +
               0.0722 * linear(colour.blueF()) + 0.05;
    };
    const double ratio = light(a) / light(b);
    return std::max(ratio, 1 / ratio);
}

/// Returns a similar colour that can be read on this background. It is mixed with the text's colour, a tenth
/// more each time, until the contrast is high enough.
QColor readable(const QColor& colour, const QColor& backgroundColour, const QColor& text) {
    constexpr double enoughForSmallLetters = 4.5;
    QColor result = colour;
    for (double share = 0.1; share < 1 && contrast(result, backgroundColour) < enoughForSmallLetters;
         share += 0.1)
        result = mixed(colour, text, share);
    return result;
}

} // namespace

void prepare(QApplication& application) {
    // If the desktop sets no colours, the application has those of Qt's style "fusion". Compare them with a
    // new "fusion" object: on KDE, the application's own style would return the desktop's colours.
    const std::unique_ptr<QStyle> fusion(QStyleFactory::create("fusion"));
    const bool hasDesktopColours = QApplication::palette() != fusion->standardPalette();
    const bool isDesktopDark = isDark();
    QApplication::setStyle(new ControlStyle(application.style()->name()));
    const QPalette desktopPalette = QApplication::palette();
    const std::optional<bool> preference = DarkMode::wanted();
    const bool beginsDark = preference.value_or(isDesktopDark);
    // GNOME's Qt theme may use light colours even if the user wants dark windows.
    if (!hasDesktopColours || beginsDark != isDesktopDark) useOwnColours(beginsDark);
    // Qt asks the desktop for its colours only once, so later changes are followed here.
    DarkMode::watch(preference, [hasDesktopColours, isDesktopDark, desktopPalette](bool wantsDark) {
        if (wantsDark == isDark()) return;
        if (hasDesktopColours && wantsDark == isDesktopDark)
            QApplication::setPalette(desktopPalette);
        else
            useOwnColours(wantsDark);
    });
    QFont font = QApplication::font();
    // Qt uses this font if the desktop sets none. At 9 points, it is too small to read for long.
    if (font.family() == "Sans Serif" && font.pointSizeF() == 9) font.setPointSizeF(10.5);
    // Set the font even if it is unchanged. Otherwise, Qt may take a monospaced one when GNOME's GTK theme
    // changes.
    QGuiApplication::setFont(font);
    // On X11, Qt applies the user's text size itself.
    const double scale = QGuiApplication::platformName() == "wayland" ? platform::gnome::textScale() : 1;
    if (scale == 1) return;
    font.setPointSizeF(font.pointSizeF() * scale);
    QApplication::setFont(font); // for menus and buttons, too, whose fonts Qt takes from GTK
}

void useOwnColours(bool dark) {
    // The order is: window text, button, light, dark, mid, text, bright text, base, window. Colours left out
    // here are set below.
    QPalette palette(text.of(dark), background.of(dark), QColor(), QColor(), QColor(), text.of(dark),
                     onAccent.of(dark), surface.of(dark), background.of(dark));
    const auto shade = [&](double share) {
        return mixed(background.of(dark), dark ? Qt::black : text.of(dark), share);
    };
    palette.setColor(QPalette::Light, mixed(background.of(dark), Qt::white, dark ? 0.1 : 0.8));
    palette.setColor(QPalette::Midlight, shade(0.05));
    palette.setColor(QPalette::Mid, shade(0.15));
    palette.setColor(QPalette::Dark, shade(0.3));
    palette.setColor(QPalette::Shadow, shade(0.6));
    palette.setColor(QPalette::AlternateBase, background.of(dark));
    palette.setColor(QPalette::Highlight, accent.of(dark));
    palette.setColor(QPalette::HighlightedText, onAccent.of(dark));
    palette.setColor(QPalette::Link, accent.of(dark));
    palette.setColor(QPalette::LinkVisited, accent.of(dark));
    palette.setColor(QPalette::PlaceholderText, secondaryText.of(dark));
    palette.setColor(QPalette::ToolTipBase, background.of(dark));
    palette.setColor(QPalette::ToolTipText, text.of(dark));
    for (const auto role : {QPalette::Text, QPalette::WindowText, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, mixed(secondaryText.of(dark), surface.of(dark), 0.4));
    QApplication::setPalette(palette);
}

int layoutUnits(double count) {
    return int(std::lround(count * QFontMetricsF(QApplication::font()).lineSpacing() / 4));
}

int cornerRadius() { return 8; }
int symbolSize() { return std::max(16, layoutUnits(3.4)); }

QFont font(TextSize size, QFont::Weight weight) {
    QFont font = QApplication::font();
    const double factor = size == TextSize::title ? 1.12 : size == TextSize::caption ? 0.86 : 1;
    if (font.pointSizeF() > 0)
        font.setPointSizeF(font.pointSizeF() * factor);
    else // a desktop with font sizes in pixels
        font.setPixelSize(int(std::lround(font.pixelSize() * factor)));
    font.setWeight(weight);
    return font;
}

QFont body() { return QApplication::font(); }
QFont caption() { return font(TextSize::caption, QFont::Normal); }

bool isDark() {
    const QPalette palette = QApplication::palette();
    return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

QColor colour(Colour colour) {
    const QPalette palette = QApplication::palette();
    const bool dark = isDark();
    switch (colour) {
    case Colour::surface:
        return palette.color(QPalette::Base);
    case Colour::sidebar:
        return palette.color(QPalette::Window);
    case Colour::raised:
        return dark ? mixed(palette.color(QPalette::Base), Qt::white, 0.05) : QColor(Qt::white);
    case Colour::text:
        return palette.color(QPalette::Text);
    case Colour::accent:
        return palette.color(QPalette::Highlight);
    case Colour::onAccent:
        return palette.color(QPalette::HighlightedText);
    case Colour::accentText: // KDE's accent is a pale blue, which is hard to read
        return readable(palette.color(QPalette::Highlight), palette.color(QPalette::Base),
                        palette.color(QPalette::Text));
    case Colour::hairline:
        return hairline.of(dark);
    case Colour::secondaryText:
        return secondaryText.of(dark);
    case Colour::recording:
    case Colour::red:
        return recording.of(dark);
    case Colour::done:
        return done.of(dark);
    case Colour::warning:
        return warning.of(dark);
    case Colour::running:
        return accent.of(dark);
    }
    return {};
}

QColor colour(Colour name, double opacity) {
    QColor tint = colour(name);
    tint.setAlphaF(float(opacity));
    return tint;
}

void drawBox(QPainter& painter, const QRectF& box, const QColor& fill, const QColor& border, double radius,
             double borderWidth) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    const bool hasBorder = border.alpha() > 0;
    const double inset = hasBorder ? borderWidth / 2 : 0;
    painter.setPen(hasBorder ? QPen(border, borderWidth) : Qt::NoPen);
    painter.setBrush(fill);
    painter.drawRoundedRect(box.adjusted(inset, inset, -inset, -inset), radius - inset, radius - inset);
    painter.restore();
}

} // namespace lavena::Style
