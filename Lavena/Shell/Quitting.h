#pragma once

#include "Lavena/Model/AppObserver.h"

#include <functional>
#include <memory>

namespace platform {
class MainLoop;
}

namespace lavena {

class AppModel;
class Mailbox;

/// Ends the application as soon as nothing would be lost: a recording is stopped and written down, and who
/// spoke in it is found out, for the sound of that is only in memory. What a full disk doesn't take is lost
/// only if the user says so, or the system. Belongs to the main loop.
class Quitting : AppObserver {
public:
    /// `confirm` asks the user whether a recording may be stopped and what isn't saved be lost; `end` is
    /// called once, at the end.
    Quitting(AppModel& model, platform::MainLoop& loop, std::function<bool()> confirm,
             std::function<void()> end);
    ~Quitting() override;

    enum class By {
        user,
        system, ///< which has no time for questions
    };
    /// Whether the end begins with this request. Those that come later change nothing.
    bool request(By by);
    bool isUnderWay() const { return isUnderWay_; }
    bool isDone() const { return !end_; }

    /// How long the end waits for the speakers of a long meeting on a slow computer. Less than a new start
    /// waits for that end.
    static constexpr double speakersLimitSeconds = 45;

private:
    void changed(Changes changes) override;
    void goOn();
    bool isConfirmed();
    void askAgain();

    AppModel& model_;
    const std::shared_ptr<Mailbox> mailbox_;
    const std::function<bool()> confirm_;
    std::function<void()> end_; ///< empty once called
    bool isAsking_ = false, isUnderWay_ = false, isLimited_ = false;
    bool mayLose_ = false; ///< what waits for room on the disk
};

} // namespace lavena
