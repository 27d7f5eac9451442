#pragma once

class QMenuBar;

namespace lavena {

class AppModel;
class MainWindow;

/// Returns the window's menu bar, with the menus Lavena, File and Edit. The commands in Edit, such as Copy,
/// apply to the control that has the focus.
QMenuBar* makeMenus(AppModel& model, MainWindow* window);

} // namespace lavena
