#include "Lavena/Controls/Style.h"

#include <QApplication>
#include <QFontMetricsF>
#include <QPalette>

#include <cmath>

namespace lavena::Style {

namespace {

struct Pair {
    QRgb light, dark;
};

QColor chosen(Pair pair) { return QColor::fromRgb(isDark() ? pair.dark : pair.light); }

QFont scaled(double factor, QFont::Weight weight) {
    QFont font = QApplication::font();
    font.setPointSizeF(font.pointSizeF() * factor);
    font.setWeight(weight);
    return font;
}

} // namespace

void prepare(QApplication&) {}

int step(double quarters) {
    return int(std::lround(quarters * QFontMetricsF(QApplication::font()).lineSpacing() / 4));
}

int cornerRadius() { return 8; }
int symbolSize() { return 16; }

QFont body() { return QApplication::font(); }
QFont title() { return scaled(1.1, QFont::DemiBold); }
QFont caption() { return scaled(0.85, QFont::Normal); }

bool isDark() {
    const QPalette palette = QApplication::palette();
    return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

QColor colour(Colour colour) {
    const QPalette palette = QApplication::palette();
    switch (colour) {
    case Colour::surface:
        return palette.color(QPalette::Base);
    case Colour::sidebar:
        return palette.color(QPalette::Window);
    case Colour::text:
        return palette.color(QPalette::Text);
    case Colour::accent:
        return palette.color(QPalette::Highlight);
    case Colour::hairline:
        return chosen({0xdcdee3, 0x3a3d44});
    case Colour::softer:
        return chosen({0x6b7078, 0xa0a5ae});
    case Colour::recording:
        return chosen({0xd5342b, 0xff6b61});
    case Colour::done:
        return chosen({0x2b8a4b, 0x63c986});
    case Colour::act:
        return chosen({0xb66a00, 0xf0a545});
    case Colour::running:
        return chosen({0x2f6fde, 0x7aa8ff});
    }
    return {};
}

} // namespace lavena::Style
