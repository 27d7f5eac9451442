#pragma once

#include <memory>
#include <string>

namespace platform {
class Notifications;
}

namespace lavena {

/// Lavena's notifications on the desktop, which need no permission here. Thread-safe.
class Notifier {
public:
    explicit Notifier(std::shared_ptr<platform::Notifications> notifications);

    /// Returns at once. Does nothing if the desktop shows no notifications. A click passes `target` back.
    void post(std::string title, std::string body, std::string target = "") const;

private:
    std::shared_ptr<platform::Notifications> notifications_;
};

} // namespace lavena
