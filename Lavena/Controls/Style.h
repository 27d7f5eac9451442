#pragma once

#include <QColor>
#include <QFont>
#include <QRectF>

class QApplication;
class QPainter;

/// The look of the window. Distances, text sizes and colours come from here. They follow the desktop's font
/// and palette, so ask for them again when one of these changes.
///
/// The standard controls (buttons, fields, menus, check boxes) take this look automatically.
namespace lavena::Style {

/// Gives the standard controls this look. If the desktop has no suitable colours of its own, uses Lavena's,
/// light or dark. Call it once, before opening any window.
void prepare(QApplication& application);
/// Uses Lavena's colours, whatever the desktop's are.
void useOwnColours(bool dark);

/// Converts layout units to pixels. A layout unit is a quarter of the height of a line of text. Use this for
/// distances, so that the layout grows with the text.
int layoutUnits(double count);
int cornerRadius(); ///< in pixels
int symbolSize();   ///< width and height of a Symbol, in pixels

/// `body` is the desktop's size, `title` a little larger, `caption` smaller.
enum class TextSize { body, title, caption };
QFont font(TextSize size, QFont::Weight weight);
QFont body();
QFont caption();

enum class Colour {
    surface,
    sidebar, ///< background of the sidebar and of the top line
    raised,  ///< cards, buttons and fields on a surface
    hairline,
    text,
    secondaryText, ///< captions and hints
    accent,        ///< the user's own words and questions, the main button
    onAccent,      ///< text on that button
    accentText,    ///< text in the accent colour, strong enough to be read on a surface
    recording,     ///< for a running recording; the same red as the next one
    red,           ///< for failures, and for buttons that delete something
    done,          ///< green
    warning,       ///< orange: the user has to do something
    running,       ///< blue: something is under way
};
QColor colour(Colour colour);
/// The same colour, partly transparent. The opacity is from 0 to 1.
QColor colour(Colour colour, double opacity);
bool isDark();

/// Draws a rectangle with round corners and perhaps a thin line around it. It is sharp at every scale.
void drawBox(QPainter& painter, const QRectF& box, const QColor& fill, const QColor& border = Qt::transparent,
             double radius = cornerRadius(), double borderWidth = 1);

} // namespace lavena::Style
