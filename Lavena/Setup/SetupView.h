#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QWidget>

#include <memory>

namespace lavena {

class AppModel;

/// All settings, on four panes, and what is still missing. When the view is hidden or destroyed, the
/// vocabulary being typed is saved; apart from that, the view starts afresh each time it is shown.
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
