#pragma once

#include <functional>
#include <memory>
#include <string>

namespace platform {

/// A message that the desktop shows for some seconds, without a sound. All fields are plain text.
struct Notification {
    std::string title, body;
    std::string target; ///< tells the click handler what to show
    bool operator==(const Notification&) const = default;
};

/// Shows notifications and reports clicks on them.
class Notifications {
public:
    /// `activationToken` is the desktop's permission for a window to come to the front. It may be empty.
    using ClickHandler = std::function<void(const std::string& target, const std::string& activationToken)>;

    virtual ~Notifications() = default;
    /// Shows a notification. Returns immediately, and does nothing on a desktop without notifications.
    /// Thread-safe.
    virtual void post(Notification notification) = 0;
    /// Sets the function to call, on another thread, when the user clicks a notification of this object. Call
    /// this before posting the first one.
    virtual void setClickHandler(ClickHandler handler) = 0;
};

/// Shows notifications through the desktop's notification service.
class SessionNotifications : public Notifications {
public:
    /// `application` is the program's name as the user sees it. `desktopEntry` is the name of its menu entry,
    /// which has the icon.
    SessionNotifications(std::string application, std::string desktopEntry);
    /// Sends pending notifications first, for up to a second. No handler runs afterwards.
    ~SessionNotifications() override;

    void post(Notification notification) override;
    void setClickHandler(ClickHandler handler) override;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
