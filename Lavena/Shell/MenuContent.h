#pragma once

#include "Lavena/Controls/View.h"

#include <QMenu>

#include <functional>
#include <string_view>

namespace lavena {

class Quitting;

/// The menu of the icon in the system tray.
class MenuContent : public View<QMenu> {
public:
    /// `openPanel` opens the main window. `visibleWindow` returns it, or null if the user doesn't see it.
    MenuContent(AppModel& model, Quitting& quitting, std::function<void()> openPanel,
                std::function<QWidget*()> visibleWindow);

private:
    void changed(Changes changes) override;
    void refresh();
    std::string statusLine() const;
    QString textOf(std::string_view text);

    const Quitting& quitting_;
    QAction *status_, *statusSeparator_, *finishing_, *record_, *autoRecord_;
};

} // namespace lavena
