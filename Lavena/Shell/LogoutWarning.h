#pragma once

#include "Lavena/Model/AppObserver.h"

#include <QDBusPendingCall>

#include <optional>

namespace lavena {

class AppModel;
struct Text;

/// Lets GNOME's question before a logout or a shutdown name Lavena while not all is saved. There Qt hears of
/// neither, unless it works through X11. Other desktops ignore this.
class LogoutWarning : AppObserver {
public:
    explicit LogoutWarning(AppModel& model);
    ~LogoutWarning() override;

private:
    void changed(Changes changes) override;

    AppModel& model_;
    const Text* reason_ = nullptr;          ///< that the desktop has been told; null when all is saved
    std::optional<QDBusPendingCall> given_; ///< answered with the number by which it is taken back
};

} // namespace lavena
