#pragma once

class QMenuBar;
class QWidget;

namespace lavena {

class AppModel;

/// The window's menus: Lavena, File and Edit. What Edit offers goes to the widget that has the keyboard.
QMenuBar* makeMenus(AppModel& model, QWidget* window);

} // namespace lavena
