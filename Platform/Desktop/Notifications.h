#pragma once

#include <functional>
#include <memory>
#include <string>

namespace platform {

/// A message that the desktop shows for some seconds, without a sound. All fields are plain text.
struct Notification {
    std::string title, body;
    std::string target; ///< passed to the click handler
    bool operator==(const Notification&) const = default;
};

class Notifications {
public:
    /// `activationToken` allows a window to come to the front; it may be empty.
    using ClickHandler = std::function<void(const std::string& target, const std::string& activationToken)>;

    virtual ~Notifications() = default;
    /// Returns immediately. No-op if the session doesn't show notifications. Thread-safe.
    virtual void post(Notification notification) = 0;
    /// Called on another thread for clicks on this object's notifications. Set it before posting the first.
    virtual void setClickHandler(ClickHandler handler) = 0;
};

/// Uses the desktop's notification service.
class SessionNotifications : public Notifications {
public:
    /// `application` is the name to display, `desktopEntry` that of the menu entry, which has the icon.
    SessionNotifications(std::string application, std::string desktopEntry);
    /// Handlers no longer run. Pending notifications are still sent, unless the service takes over a second.
    ~SessionNotifications() override;

    void post(Notification notification) override;
    void setClickHandler(ClickHandler handler) override;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
