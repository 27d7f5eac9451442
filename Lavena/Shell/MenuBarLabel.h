#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QSystemTrayIcon>

#include <functional>

class QMenu;

namespace lavena {

class AppModel;

/// Lavena's icon in the system tray.
class MenuBarLabel : AppObserver {
public:
    MenuBarLabel(AppModel& model, QMenu& menu, std::function<void()> onClick);
    ~MenuBarLabel() override;

    /// Draws the icon again, in colours that can be seen on the panel as it is now.
    void draw();

private:
    void changed(Changes changes) override;

    AppModel& model_;
    QSystemTrayIcon icon_;
};

} // namespace lavena
