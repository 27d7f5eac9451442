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
    QColor icon;
    QColor tintedIcon;   ///< for Indicator::tint, which colours the whole icon during a recording
    QColor recordingDot; ///< for Indicator::dot, which adds a dot to the icon
};

/// Draws an icon on a canvas of 18 by 18 units. The y axis points upwards, so the top has the largest y.
class Drawing {
public:
    Drawing(QImage& canvas, const Colours& colours, Badge badge, Indicator indicator)
        : painter_(&canvas),
          colours_(colours),
          isBusy_(badge == Badge::busy),
          isRecording_(badge == Badge::recording),
          indicator_(indicator),
          colour_(isTinted() ? colours.tintedIcon : colours.icon) {
        painter_.setRenderHint(QPainter::Antialiasing);
        painter_.scale(canvas.width() / canvasSide, -canvas.height() / canvasSide);
        painter_.translate(0, -canvasSide);
    }

    /// Draws an icon that always has the same shape. A recording changes its colour, or adds a mark in the
    /// upper right corner. While a recording starts or ends, the mark is a small ring.
    void glyphIcon(std::string_view style) {
        glyph(style);
        const bool hasMark = isBusy_ || (isRecording_ && !isTinted());
        if (!hasMark) return;
        erase({9, 9, 10, 10}); // makes room in the upper right corner
        if (isBusy_)
            strokeOval({11, 11, 6, 6}, 1.2);
        else if (indicator_ == Indicator::triangle)
            fill(polygon({{11.84, 11.12}, {16.88, 14}, {11.84, 16.88}}));
        else {
            colour_ = colours_.recordingDot;
            fillOval({10.4, 10.4, 7.2, 7.2});
        }
    }

    /// Draws an icon that has another shape during a recording, and a third while one starts or ends. Lines
    /// and dots are level at rest, and upright during a recording.
    void shapeIcon(std::string_view style) {
        const int angle = isRecording_ ? 90 : isBusy_ ? 45 : 0;
        if (style == "note" || style == "noteGrey")
            note();
        else if (style == "line")
            line(angle);
        else if (style == "dots")
            dots(angle);
        else if (style == "ring")
            ring();
        else if (style == "moon")
            moon();
        else if (style == "diamond")
            diamond();
        else { // a minus that becomes a plus
            line(isBusy_ ? 45 : 0);
            if (isRecording_) line(90);
        }
    }

private:
    bool isTinted() const { return isRecording_ && indicator_ == Indicator::tint; }

    /// Draws a sound wave of five bars or, for "bubble", a speech bubble with four bars in it.
    void glyph(std::string_view style) {
        if (style == "bubble") {
            strokeBox({1.5, 4.5, 15, 11}, 3.5, 1.4);             // the outline of the bubble
            fill(polygon({{4.5, 5.2}, {3.6, 1.2}, {8.4, 5.2}})); // its tail
            for (const QRectF& bar : {QRectF(5, 8.5, 1.4, 3), QRectF(7.4, 7, 1.4, 6),
                                      QRectF(9.8, 7.8, 1.4, 4.4), QRectF(12.2, 8.8, 1.4, 2.4)})
                fillBox(bar, 0.7);
        } else {
            for (const QRectF& bar : {QRectF(1.8, 6.5, 2, 5), QRectF(4.8, 4, 2, 10), QRectF(7.8, 1.5, 2, 15),
                                      QRectF(10.8, 5, 2, 8), QRectF(13.8, 7, 2, 4)})
                fillBox(bar, 1);
        }
    }

    /// Draws a note with lines of text. Above it, where y is larger, are three upright lines during the
    /// recording, and a single short one while a recording starts or ends.
    void note() {
        strokeBox({2.5, 1.5, 12, 11}, 2.2, 1.4);
        for (const QRectF& text : {QRectF(5, 8.95, 7, 1.3), QRectF(5, 6.25, 5, 1.3), QRectF(5, 3.55, 6, 1.3)})
            fillBox(text, 0.65);
        if (isBusy_) fillBox({6.8, 13.5, 1.3, 2.6}, 0.65);
        if (isRecording_)
            for (const QRectF& line :
                 {QRectF(4.6, 14.2, 1.3, 2.4), QRectF(6.8, 13.3, 1.3, 4.2), QRectF(9, 14.2, 1.3, 2.4)})
                fillBox(line, 0.65);
    }

    void line(int angle) {
        rotated(angle, [this] { fillBox({3, 7.7, 12, 2.6}, 1.3); });
    }

    void dots(int angle) {
        rotated(angle, [this] {
            for (const double x : {2.2, 7.2, 12.2}) fillOval({x, 7.2, 3.6, 3.6});
        });
    }

    /// Draws a ring, with a smaller one in it while a recording starts or ends, and a disc during the
    /// recording.
    void ring() {
        strokeOval({2.8, 2.8, 12.4, 12.4}, 1.6);
        if (isBusy_) strokeOval({6.4, 6.4, 5.2, 5.2}, 1);
        if (isRecording_) fillOval({5.8, 5.8, 6.4, 6.4});
    }

    /// Draws a crescent, a half moon while a recording starts or ends, and a full moon during the recording.
    void moon() {
        const QRectF full(2.4, 2.4, 13.2, 13.2);
        if (isBusy_) {
            QPainterPath rightHalf;
            rightHalf.moveTo(full.center());
            rightHalf.arcTo(full, 90, -180);
            fill(rightHalf);
            strokeOval(full, 1.4);
        } else {
            fillOval(full);
            if (!isRecording_) erase({6.2, 4.8, 12, 12}); // leaves the crescent
        }
    }

    /// Draws an outline, with a dot in it while a recording starts or ends. It is filled during the
    /// recording.
    void diamond() {
        const QPainterPath path = polygon({{9, 2}, {16, 9}, {9, 16}, {2, 9}});
        if (isRecording_) return fill(path);
        stroke(path, 1.6);
        if (isBusy_) fillOval({7.2, 7.2, 3.6, 3.6});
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
    static QPainterPath roundedBox(const QRectF& box, double radius) {
        QPainterPath path;
        path.addRoundedRect(box, radius, radius);
        return path;
    }

    void fill(const QPainterPath& path) { painter_.fillPath(path, colour_); }
    void stroke(const QPainterPath& path, double width) {
        painter_.strokePath(path, QPen(colour_, width, Qt::SolidLine, Qt::FlatCap, Qt::RoundJoin));
    }
    void fillOval(const QRectF& box) { fill(oval(box)); }
    void fillBox(const QRectF& box, double radius) { fill(roundedBox(box, radius)); }
    void strokeOval(const QRectF& box, double width) { stroke(oval(box), width); }
    void strokeBox(const QRectF& box, double radius, double width) { stroke(roundedBox(box, radius), width); }
    void erase(const QRectF& disk) {
        painter_.setCompositionMode(QPainter::CompositionMode_Clear);
        fillOval(disk);
        painter_.setCompositionMode(QPainter::CompositionMode_SourceOver);
    }

    QPainter painter_;
    const Colours& colours_;
    const bool isBusy_;      ///< whether a recording is starting or ending
    const bool isRecording_; ///< whether a recording is running
    const Indicator indicator_;
    QColor colour_; ///< in which shapes are filled and lines are drawn
};

QImage render(int pixels, std::string_view style, Badge badge, Indicator indicator, const Colours& colours) {
    QImage canvas(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
    canvas.fill(Qt::transparent);
    Drawing drawing(canvas, colours, badge, indicator);
    if (LavenaSettings::shapeIcons().contains(style))
        drawing.shapeIcon(style);
    else
        drawing.glyphIcon(style);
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

/// Guesses whether the taskbar is dark. On most desktops it is, even with light windows. KDE's looks like the
/// windows, unless the user has chosen a theme that is always dark or always light.
bool isTaskbarDark() {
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

/// Returns the icon with a soft rim in the opposite colour, in case the colour of the taskbar was guessed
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
    const bool dark = isTaskbarDark();
    const Colours colours{.icon = dark ? Qt::white : Qt::black,
                          .tintedIcon = tint(dark),
                          .recordingDot = QColor(0xe5, 0x48, 0x3d)};
    QIcon icon;
    // Taskbars need the icon in different sizes.
    for (const int pixels : {16, 22, 24, 32, 44, 48, 64}) {
        const QImage drawn = render(pixels, style, badge, indicator, colours);
        icon.addPixmap(rimmed(drawn, dark ? Qt::black : Qt::white, opacity(style, badge)));
    }
    return icon;
}

void draw(QPainter& painter, const QRectF& box, std::string_view style, Badge badge, Indicator indicator) {
    const Colours colours{.icon = Style::colour(Style::Colour::text),
                          .tintedIcon = tint(Style::isDark()),
                          .recordingDot = Style::colour(Style::Colour::recording)};
    const double pixels = std::min(box.width(), box.height()) * painter.device()->devicePixelRatioF();
    painter.save();
    painter.setOpacity(painter.opacity() * opacity(style, badge));
    painter.drawImage(box, render(int(std::ceil(pixels)), style, badge, indicator, colours));
    painter.restore();
}

} // namespace lavena::MenuBarIcon
