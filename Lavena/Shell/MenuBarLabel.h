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

    /// Draws the icon in colours that suit the panel now.
    void draw();

private:
    void changed(Changes changes) override;

    AppModel& model_;
    QSystemTrayIcon icon_;
};

} // namespace lavena
