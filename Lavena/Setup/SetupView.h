#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QWidget>

#include <memory>

namespace lavena {

class AppModel;

/// The setup page of the window. Shows the settings, on four panes, and what the user still has to do before
/// the first recording. Its panes exist only while it is shown. When it is hidden or destroyed, it saves the
/// vocabulary that the user is typing.
class SetupView : public QWidget, AppObserver {
public:
    explicit SetupView(AppModel& model);
    ~SetupView() override;

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void changed(Changes changes) override;
    void refresh();
    void showChosenPane();

    struct Parts;
    std::unique_ptr<Parts> parts_;
};

} // namespace lavena
