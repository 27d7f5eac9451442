#pragma once

#include <memory>
#include <string>

namespace platform {
class Notifications;
}

namespace lavena {

/// Shows Lavena's notifications on the desktop. On Linux, they need no permission. Thread-safe.
class Notifier {
public:
    explicit Notifier(std::shared_ptr<platform::Notifications> notifications);

    /// Shows a notification and returns at once. Does nothing if the desktop has no notification service.
    /// `target` is for the click handler of `notifications`, and says what to show after a click.
    void post(std::string title, std::string body, std::string target = "") const;

private:
    std::shared_ptr<platform::Notifications> notifications_;
};

} // namespace lavena
