#pragma once

class QMenuBar;

namespace lavena {

class AppModel;
class MainWindow;

/// The window's menus: Lavena, File and Edit. The commands in Edit go to the focused widget.
QMenuBar* makeMenus(AppModel& model, MainWindow* window);

} // namespace lavena
