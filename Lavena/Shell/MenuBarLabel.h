#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QSystemTrayIcon>

#include <functional>

class QMenu;

namespace lavena {

class AppModel;

/// Lavena's icon in the system tray, which is called the menu bar in names. Shows whether a recording is
/// running, and opens the menu.
class MenuBarLabel : AppObserver {
public:
    /// Puts the icon into the system tray. `onClick` is called for clicks that don't open the menu.
    MenuBarLabel(AppModel& model, QMenu& menu, std::function<void()> onClick);
    ~MenuBarLabel() override;

    /// Draws the icon again, in colours that can be seen on the taskbar as it is now.
    void draw();

private:
    void changed(Changes changes) override;

    AppModel& model_;
    QSystemTrayIcon trayIcon_;
};

} // namespace lavena
