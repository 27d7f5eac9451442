#pragma once

class QString;
class QWidget;

namespace lavena {

/// Brings a window in front of other programs when the user has just asked for it: in the panel, by clicking
/// a notification or by starting the program again. The desktop issued the token for that; it may be empty.
void bringForward(QWidget& window, const QString& activationToken);

} // namespace lavena
