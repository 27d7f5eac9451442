#pragma once

#include <QColor>
#include <QFont>
#include <QRectF>

class QApplication;
class QPainter;

/// How everything in the window looks: one place for each distance, text size and colour. All of it follows
/// the desktop's font and palette and is asked for anew when they change.
///
/// The standard controls (buttons, fields, menus, check boxes) take this look by themselves.
namespace lavena::Style {

/// Gives the standard controls the look. Desktops without colours of their own get ours, for light and for
/// dark. Call it once, before any window.
void prepare(QApplication& application);
/// Our colours, whatever the desktop's are.
void useOwnColours(bool dark);

/// So many quarters of the body's line height, in pixels. Every distance is one of these.
int step(double quarters);
int cornerRadius();
int symbolSize();

/// The desktop's own font; one step up and half bold; one and a half steps down.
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
    softer,    ///< text that accompanies
    accent,    ///< the user's own words, his question, the one main button
    onAccent,  ///< text on that button
    inAccent,  ///< text of that colour, strong enough to be read on a surface
    recording, ///< red
    done,      ///< green
    act,       ///< orange: the user has to do something
    running,   ///< blue: something is under way
};
QColor colour(Colour colour);
/// As a tint over what is there: 0 to 1.
QColor colour(Colour colour, double opacity);
bool isDark();

/// A rectangle with round corners and perhaps a hairline around it, sharp at every scale.
void drawBox(QPainter& painter, const QRectF& box, const QColor& fill, const QColor& border = Qt::transparent,
             double radius = cornerRadius(), double borderWidth = 1);

} // namespace lavena::Style
