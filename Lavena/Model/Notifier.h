#pragma once

#include <memory>
#include <string>

namespace platform {
class Notifications;
}

namespace lavena {

/// Lavena's notifications on the desktop. This desktop asks nobody for permission. Any thread.
class Notifier {
public:
    explicit Notifier(std::shared_ptr<platform::Notifications> notifications);

    /// Returns at once. Where nothing can be shown, nothing is. A click hands the target back.
    void post(std::string title, std::string body, std::string target = "") const;

private:
    std::shared_ptr<platform::Notifications> notifications_;
};

} // namespace lavena
