#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QWidget>

#include <functional>
#include <memory>

namespace lavena {

class AppModel;

/// Lavena's only window: the list of meetings and, beside it, the selected meeting or the setup page. Closing
/// it only hides it, unless there is no tray: then Lavena quits.
class MainWindow : public QWidget, AppObserver {
public:
    explicit MainWindow(AppModel& model);
    ~MainWindow() override;

    std::function<void()> onQuit; ///< called when the user chooses "Quit" in the menu

protected:
    bool focusNextPrevChild(bool isNext) override;
    void changeEvent(QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void changed(Changes changes) override;
    void chooseSize();

    struct Parts;
    std::unique_ptr<Parts> parts_;
};

} // namespace lavena
