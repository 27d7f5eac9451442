#pragma once

class QMenuBar;

namespace lavena {

class AppModel;
class MainWindow;

/// The window's menus: Lavena, File and Edit. What Edit offers goes to the widget that has the keyboard.
QMenuBar* makeMenus(AppModel& model, MainWindow* window);

} // namespace lavena
