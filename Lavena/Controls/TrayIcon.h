#pragma once

#include "Lavena/Model/MenuBarIcon.h"

#include <QIcon>

#include <string_view>

class QPainter;
class QRectF;

/// The drawings of the icon in the system tray.
namespace lavena::MenuBarIcon {

/// Returns the icon for the system tray. It has a rim, so that it can be seen on dark and on light panels: no
/// program can ask for the panel's colour.
QIcon image(std::string_view style, Badge badge, Indicator indicator);

/// Draws the icon as large as the box, in the colours of the window.
void draw(QPainter& painter, const QRectF& box, std::string_view style, Badge badge, Indicator indicator);

} // namespace lavena::MenuBarIcon
