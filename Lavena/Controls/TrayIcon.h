#pragma once

#include "Lavena/Model/MenuBarIcon.h"

#include <QIcon>

#include <string_view>

class QPainter;
class QRectF;

/// Draws Lavena's icon in the system tray ("menu bar" is another word for the tray).
///
/// `style` is the icon's usual shape, such as "bubble". `badge` is the state of the recording, and
/// `indicator` is how the icon shows that state: for example, by turning red.
namespace lavena::MenuBarIcon {

/// Returns the icon for the system tray. It has a rim, so that it can be seen on dark and on light taskbars:
/// no program can ask for the taskbar's colour.
QIcon image(std::string_view style, Badge badge, Indicator indicator);

/// Draws the icon as large as the box, in the colours of the window.
void draw(QPainter& painter, const QRectF& box, std::string_view style, Badge badge, Indicator indicator);

} // namespace lavena::MenuBarIcon
