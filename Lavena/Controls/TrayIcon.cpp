#include "Lavena/Controls/TrayIcon.h"

#include "Lavena/Controls/Style.h"
#include "LavenaCore/Settings/LavenaSettings.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Folders.h"

#include <QFile>
#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <QSettings>

#include <cmath>

namespace lavena::MenuBarIcon {

namespace {

constexpr double canvasSide = 18; ///< width and height of the canvas for which the icons were drawn

struct Colours {
    QColor pen, tint, red; ///< of the icon, of a tinted icon during a recording, and of the dot
};

/// Draws an icon on a canvas of 18 by 18 units, whose y axis points upwards. Its numbers are positions and
/// sizes in these units.
class Drawing {
public:
    Drawing(QImage& canvas, const Colours& colours) : painter_(&canvas), colours_(colours) {
        painter_.setRenderHint(QPainter::Antialiasing);
        painter_.scale(canvas.width() / canvasSide, -canvas.height() / canvasSide);
        painter_.translate(0, -canvasSide);
    }

    /// Draws an icon that always has the same shape. A recording changes its colour, or adds a mark in the
    /// upper right corner.
    void glyphIcon(std::string_view style, Badge badge, Indicator indicator) {
        const bool isRecording = badge == Badge::recording;
        const bool isTinted = isRecording && indicator == Indicator::tint;
        pen_ = isTinted ? colours_.tint : colours_.pen;
        glyph(style);
        if (badge == Badge::none || isTinted) return;
        erase({9, 9, 10, 10});
        if (!isRecording)
            strokeOval({11, 11, 6, 6}, 1.2);
        else if (indicator == Indicator::triangle)
            fill(polygon({{11.84, 11.12}, {16.88, 14}, {11.84, 16.88}}));
        else {
            pen_ = colours_.red;
            fillOval({10.4, 10.4, 7.2, 7.2});
        }
    }

    /// Draws an icon that has another shape during a recording, and a third while one starts or ends.
    void shapeIcon(std::string_view style, Badge badge, Indicator indicator) {
        pen_ = badge == Badge::recording && indicator == Indicator::tint ? colours_.tint : colours_.pen;
        shape(style, badge);
    }

private:
    /// Draws a sound wave of five bars or, for "bubble", a speech bubble with four bars in it.
    void glyph(std::string_view style) {
        if (style == "bubble") {
            strokeBar({1.5, 4.5, 15, 11}, 3.5, 1.4);
            fill(polygon({{4.5, 5.2}, {3.6, 1.2}, {8.4, 5.2}}));
            for (const QRectF& bar : {QRectF(5, 8.5, 1.4, 3), QRectF(7.4, 7, 1.4, 6),
                                      QRectF(9.8, 7.8, 1.4, 4.4), QRectF(12.2, 8.8, 1.4, 2.4)})
                fillBar(bar, 0.7);
        } else {
            for (const QRectF& bar : {QRectF(1.8, 6.5, 2, 5), QRectF(4.8, 4, 2, 10), QRectF(7.8, 1.5, 2, 15),
                                      QRectF(10.8, 5, 2, 8), QRectF(13.8, 7, 2, 4)})
                fillBar(bar, 1);
        }
    }

    /// Draws the shape for this state. Lines and dots are level at rest, and upright during a recording.
    void shape(std::string_view style, Badge badge) {
        const int angle = badge == Badge::none ? 0 : badge == Badge::busy ? 45 : 90;
        if (style == "note" || style == "noteGrey")
            note(badge);
        else if (style == "line")
            line(angle);
        else if (style == "dots")
            dots(angle);
        else if (style == "ring")
            ring(badge);
        else if (style == "moon")
            moon(badge);
        else if (style == "diamond")
            diamond(badge);
        else { // a minus that becomes a plus
            line(badge == Badge::busy ? 45 : 0);
            if (badge == Badge::recording) line(90);
        }
    }

    /// Draws a card with lines of text. It has a short antenna while a recording starts or ends, and a long
    /// one with a shorter one on each side during the recording.
    void note(Badge antenna) {
        strokeBar({2.5, 1.5, 12, 11}, 2.2, 1.4);
        for (const QRectF& text : {QRectF(5, 8.95, 7, 1.3), QRectF(5, 6.25, 5, 1.3), QRectF(5, 3.55, 6, 1.3)})
            fillBar(text, 0.65);
        if (antenna == Badge::busy) fillBar({6.8, 13.5, 1.3, 2.6}, 0.65);
        if (antenna == Badge::recording)
            for (const QRectF& rod :
                 {QRectF(4.6, 14.2, 1.3, 2.4), QRectF(6.8, 13.3, 1.3, 4.2), QRectF(9, 14.2, 1.3, 2.4)})
                fillBar(rod, 0.65);
    }

    void line(int angle) {
        rotated(angle, [this] { fillBar({3, 7.7, 12, 2.6}, 1.3); });
    }

    void dots(int angle) {
        rotated(angle, [this] {
            for (const double x : {2.2, 7.2, 12.2}) fillOval({x, 7.2, 3.6, 3.6});
        });
    }

    /// Draws a ring, with a smaller one in it while a recording starts or ends, and a disc during the
    /// recording.
    void ring(Badge badge) {
        strokeOval({2.8, 2.8, 12.4, 12.4}, 1.6);
        if (badge == Badge::busy) strokeOval({6.4, 6.4, 5.2, 5.2}, 1);
        if (badge == Badge::recording) fillOval({5.8, 5.8, 6.4, 6.4});
    }

    /// Draws a crescent, a half moon while a recording starts or ends, and a full moon during the recording.
    void moon(Badge badge) {
        const QRectF full(2.4, 2.4, 13.2, 13.2);
        if (badge != Badge::busy) fillOval(full);
        if (badge == Badge::none) erase({6.2, 4.8, 12, 12});
        if (badge != Badge::busy) return;
        QPainterPath right;
        right.moveTo(full.center());
        right.arcTo(full, 90, -180);
        fill(right);
        strokeOval(full, 1.4);
    }

    /// Draws an outline, with a dot in it while a recording starts or ends. It is filled during the
    /// recording.
    void diamond(Badge badge) {
        const QPainterPath path = polygon({{9, 2}, {16, 9}, {9, 16}, {2, 9}});
        if (badge == Badge::recording) return fill(path);
        stroke(path, 1.6);
        if (badge == Badge::busy) fillOval({7.2, 7.2, 3.6, 3.6});
    }

    template<class Draw>
    void rotated(int degrees, Draw draw) {
        painter_.save();
        painter_.translate(canvasSide / 2, canvasSide / 2);
        painter_.rotate(degrees);
        painter_.translate(-canvasSide / 2, -canvasSide / 2);
        draw();
        painter_.restore();
    }

    static QPainterPath polygon(const QPolygonF& points) {
        QPainterPath path;
        path.addPolygon(points);
        path.closeSubpath();
        return path;
    }
    static QPainterPath oval(const QRectF& box) {
        QPainterPath path;
        path.addEllipse(box);
        return path;
    }
    static QPainterPath bar(const QRectF& box, double radius) {
        QPainterPath path;
        path.addRoundedRect(box, radius, radius);
        return path;
    }

    void fill(const QPainterPath& path) { painter_.fillPath(path, pen_); }
    void stroke(const QPainterPath& path, double width) {
        painter_.strokePath(path, QPen(pen_, width, Qt::SolidLine, Qt::FlatCap, Qt::RoundJoin));
    }
    void fillOval(const QRectF& box) { fill(oval(box)); }
    void fillBar(const QRectF& box, double radius) { fill(bar(box, radius)); }
    void strokeOval(const QRectF& box, double width) { stroke(oval(box), width); }
    void strokeBar(const QRectF& box, double radius, double width) { stroke(bar(box, radius), width); }
    void erase(const QRectF& disk) {
        painter_.setCompositionMode(QPainter::CompositionMode_Clear);
        fillOval(disk);
        painter_.setCompositionMode(QPainter::CompositionMode_SourceOver);
    }

    QPainter painter_;
    const Colours& colours_;
    QColor pen_;
};

QImage render(int pixels, std::string_view style, Badge badge, Indicator indicator, const Colours& colours) {
    QImage canvas(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
    canvas.fill(Qt::transparent);
    Drawing drawing(canvas, colours);
    if (LavenaSettings::shapeIcons().contains(style))
        drawing.shapeIcon(style, badge, indicator);
    else
        drawing.glyphIcon(style, badge, indicator);
    return canvas;
}

/// Returns the opacity of the icon. Only the grey note is half transparent, while nothing is recorded.
double opacity(std::string_view style, Badge badge) {
    return style == "noteGrey" && badge == Badge::none ? 0.5 : 1;
}

/// Returns the red of a tinted icon. It is lighter on a dark background.
QColor tint(bool onDark) {
    return onDark ? QColor::fromRgbF(1, 0.56f, 0.5f) : QColor::fromRgbF(0.8f, 0.27f, 0.22f);
}

/// Guesses whether the panel is dark. On most desktops it is, even with light windows. KDE's panel looks like
/// the windows, unless the user has chosen a theme that is always dark or always light.
bool isPanelDark() {
    if (platform::environment::get("XDG_CURRENT_DESKTOP").value_or("").find("KDE") == std::string::npos)
        return true;
    for (const char* choice : {"plasmarc", "kdedefaults/plasmarc"}) { // the user's choice, then the default
        const auto file = platform::folders::configuration() / choice;
        const QSettings settings(QFile::decodeName(file.c_str()), QSettings::IniFormat);
        const QString theme = settings.value("Theme/name").toString();
        if (theme.endsWith("-dark")) return true;
        if (theme.endsWith("-light")) return false;
        if (!theme.isEmpty()) break;
    }
    return Style::isDark();
}

/// Returns the icon with a soft rim in the opposite colour, in case the colour of the panel was guessed
/// wrong. The rim is the icon's own shape, drawn eight times around it.
QPixmap rimmed(const QImage& icon, QColor colour, double opacity) {
    colour.setAlphaF(0.45f);
    QImage shade = icon;
    {
        QPainter painter(&shade);
        painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
        painter.fillRect(shade.rect(), colour);
    }
    QPixmap result(icon.size());
    result.fill(Qt::transparent);
    QPainter painter(&result);
    const double distance = 0.75 * icon.width() / canvasSide;
    for (int direction = 0; direction < 8; ++direction)
        painter.drawImage(QPointF(std::cos(direction * M_PI_4), std::sin(direction * M_PI_4)) * distance,
                          shade);
    painter.drawImage(0, 0, icon);
    if (opacity < 1) {
        painter.setCompositionMode(QPainter::CompositionMode_DestinationIn);
        painter.fillRect(result.rect(), QColor::fromRgbF(0, 0, 0, float(opacity)));
    }
    return result;
}

} // namespace

QIcon image(std::string_view style, Badge badge, Indicator indicator) {
    const bool dark = isPanelDark();
    const Colours colours{dark ? Qt::white : Qt::black, tint(dark), QColor(0xe5, 0x48, 0x3d)};
    QIcon icon;
    // Panels need the icon in different sizes.
    for (const int pixels : {16, 22, 24, 32, 44, 48, 64}) {
        const QImage drawn = render(pixels, style, badge, indicator, colours);
        icon.addPixmap(rimmed(drawn, dark ? Qt::black : Qt::white, opacity(style, badge)));
    }
    return icon;
}

void draw(QPainter& painter, const QRectF& box, std::string_view style, Badge badge, Indicator indicator) {
    const Colours colours{Style::colour(Style::Colour::text), tint(Style::isDark()),
                          Style::colour(Style::Colour::recording)};
    const double pixels = std::min(box.width(), box.height()) * painter.device()->devicePixelRatioF();
    painter.save();
    painter.setOpacity(painter.opacity() * opacity(style, badge));
    painter.drawImage(box, render(int(std::ceil(pixels)), style, badge, indicator, colours));
    painter.restore();
}

} // namespace lavena::MenuBarIcon
