#pragma once

class QString;
class QWidget;

namespace lavena {

/// Brings a window in front of those of other programs. Call it only when the user has just asked for that,
/// for example by clicking a notification or by starting the program again.
///
/// Some desktops allow it only with an activation token, which comes with the user's click. The token may be
/// empty.
void bringForward(QWidget& window, const QString& activationToken);

} // namespace lavena
