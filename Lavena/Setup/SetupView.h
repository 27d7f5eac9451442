#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QWidget>

#include <memory>

namespace lavena {

class AppModel;

/// All that Lavena can be told, on four panes, and what still keeps it from working. What is being typed is
/// kept when the view is hidden or destroyed.
class SetupView : public QWidget, AppObserver {
public:
    explicit SetupView(AppModel& model);
    ~SetupView() override;

private:
    void changed(Changes changes) override;

    struct Parts;
    std::unique_ptr<Parts> parts_;
};

} // namespace lavena
