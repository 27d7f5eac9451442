#pragma once

#include <functional>
#include <memory>
#include <string>

namespace platform {

/// What the desktop shows in a corner for some seconds, without a sound. All of it is plain text.
struct Notification {
    std::string title, body;
    std::string target; ///< handed back with a click
    bool operator==(const Notification&) const = default;
};

class Notifications {
public:
    /// `activationToken` lets a window come forward; it may be empty.
    using ClickHandler = std::function<void(const std::string& target, const std::string& activationToken)>;

    virtual ~Notifications() = default;
    /// Returns at once. Where the session shows no notifications, nothing happens. Any thread.
    virtual void post(Notification notification) = 0;
    /// Called on another thread when the user clicks a notification of this object. Set it before the first.
    virtual void setClickHandler(ClickHandler handler) = 0;
};

/// The desktop's own.
class SessionNotifications : public Notifications {
public:
    /// `application` is the name for people, `desktopEntry` that of its menu entry, which has the icon.
    SessionNotifications(std::string application, std::string desktopEntry);
    /// No handler runs afterwards. What was posted is still sent, unless the service takes over a second.
    ~SessionNotifications() override;

    void post(Notification notification) override;
    void setClickHandler(ClickHandler handler) override;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
