#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QWidget>

#include <memory>

namespace lavena {

class AppModel;

/// All that Lavena can be told, on four panes, and what still keeps it from working. What is typed into the
/// vocabulary is kept when the view is hidden or destroyed; else it starts anew each time it is shown.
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

    struct Parts;
    std::unique_ptr<Parts> parts_;
};

} // namespace lavena
