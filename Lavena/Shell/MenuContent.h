#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QMenu>

#include <functional>
#include <string_view>

namespace lavena {

class AppModel;
class Quitting;

/// The menu of the icon in the system tray.
class MenuContent : public QMenu, AppObserver {
public:
    MenuContent(AppModel& model, Quitting& quitting, std::function<void()> openPanel);
    ~MenuContent() override;

private:
    void changed(Changes changes) override;
    void refresh();
    std::string statusLine() const;
    QString textOf(std::string_view text);

    AppModel& model_;
    const Quitting& quitting_;
    QAction *status_, *belowStatus_, *record_, *autoRecord_;
};

} // namespace lavena
