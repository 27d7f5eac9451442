#pragma once

class QString;
class QWidget;

namespace lavena {

/// Shows a window above those of the other programs: the user has just asked for it, in the panel, by a click
/// on a notification or by another start. The token is what the desktop gave for that; may be empty.
void bringForward(QWidget& window, const QString& activationToken);

} // namespace lavena
