#pragma once

#include <QColor>
#include <QFont>
#include <QRectF>

class QApplication;
class QPainter;

/// How everything in the window looks: the one place for distances, text sizes and colours. They follow the
/// desktop's font and palette, so ask for them again when those change.
///
/// The standard controls (buttons, fields, menus, check boxes) take this look automatically.
namespace lavena::Style {

/// Gives the standard controls this look. If the desktop has no colours of its own, sets ours, light or dark.
/// Call it once, before opening any window.
void prepare(QApplication& application);
/// Sets our colours, whatever the desktop's are.
void useOwnColours(bool dark);

/// Returns a number of quarters of the body's line height, in pixels. Use it for every distance.
int step(double quarters);
int cornerRadius();
int symbolSize();

/// `body` is the desktop's size, `title` a little larger, `caption` smaller.
enum class TextSize { body, title, caption };
QFont font(TextSize size, QFont::Weight weight);
QFont body();
QFont caption();

enum class Colour {
    surface,
    sidebar, ///< of the sidebar and the top line
    raised,  ///< cards, buttons and fields on a surface
    hairline,
    text,
    secondaryText, ///< captions and hints
    accent,        ///< the user's own words and questions, the main button
    onAccent,      ///< text on that button
    accentText,    ///< text of that colour, strong enough to be read on a surface
    recording,     ///< red
    done,          ///< green
    warning,       ///< orange: the user has to do something
    running,       ///< blue: something is under way
};
QColor colour(Colour colour);
/// The same as a tint; the opacity is from 0 to 1.
QColor colour(Colour colour, double opacity);
bool isDark();

/// A rectangle with round corners and perhaps a hairline around it, sharp at every scale.
void drawBox(QPainter& painter, const QRectF& box, const QColor& fill, const QColor& border = Qt::transparent,
             double radius = cornerRadius(), double borderWidth = 1);

} // namespace lavena::Style
