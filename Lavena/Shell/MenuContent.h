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
    /// `openPanel` opens the main window (users know it as "the panel"). `visibleWindow` returns the main
    /// window, or null if the user doesn't see it.
    MenuContent(AppModel& model, Quitting& quitting, std::function<void()> openPanel,
                std::function<QWidget*()> visibleWindow);

private:
    void changed(Changes changes) override;
    void refresh();
    std::string statusLine() const;
    QString menuText(std::string_view text);

    const Quitting& quitting_;
    /// Two lines that can't be clicked: what Lavena is doing, and how much speech still waits for
    /// recognition.
    QAction *status_, *backlog_;
    QAction *statusSeparator_, *record_, *autoRecord_;
};

} // namespace lavena
