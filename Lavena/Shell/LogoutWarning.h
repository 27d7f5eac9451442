#pragma once

#include "Lavena/Model/AppObserver.h"

namespace lavena {

class AppModel;

/// Lets GNOME's question before a logout or a shutdown name Lavena while not all is saved. On Wayland that
/// desktop asks no program. Others don't hear of it.
class LogoutWarning : AppObserver {
public:
    explicit LogoutWarning(AppModel& model);
    ~LogoutWarning() override;

private:
    void changed(Changes changes) override;
    void give(bool isDue);

    AppModel& model_;
    bool isGiven_ = false;
};

} // namespace lavena
