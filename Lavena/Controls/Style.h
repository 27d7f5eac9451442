#pragma once

#include <QColor>
#include <QFont>

class QApplication;

/// How everything in the window looks: one place for each distance, text size and colour. All of it follows
/// the desktop's font and palette and is asked for anew when they change.
namespace lavena::Style {

/// Desktops without a palette of their own get ours, for light and for dark. Call it once, before any window.
void prepare(QApplication& application);

/// So many quarters of the body's line height, in pixels. Every distance is one of these.
int step(double quarters);
int cornerRadius();
int symbolSize();

/// The desktop's own font; one step up and half bold; one and a half steps down. Figures have equal width.
QFont body();
QFont title();
QFont caption();

enum class Colour {
    surface,
    sidebar, ///< of the sidebar and the top line
    hairline,
    text,
    softer,    ///< text that accompanies
    accent,    ///< the user's own words, his question, the one main button
    recording, ///< red
    done,      ///< green
    act,       ///< orange: the user has to do something
    running,   ///< blue: something is under way
};
QColor colour(Colour colour);
bool isDark();

} // namespace lavena::Style
