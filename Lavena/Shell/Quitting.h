#pragma once

#include "Lavena/Model/AppObserver.h"

#include <functional>
#include <memory>
#include <optional>

namespace platform {
class MainLoop;
}

namespace lavena {

class AppModel;
class Mailbox;

/// Quits the application without losing anything that was said. First stops and transcribes the recording.
/// Then identifies its speakers, because their sound is only in memory. What doesn't fit on a full disk is
/// lost only if the user agrees or the system insists. For the main loop's thread only.
class Quitting : AppObserver {
public:
    /// `confirm` asks the user whether the recording may be stopped and unsaved utterances may be lost. `end`
    /// is called once, when the program can end.
    Quitting(AppModel& model, platform::MainLoop& loop, std::function<bool()> confirm,
             std::function<void()> end);
    ~Quitting() override;

    enum class By {
        user,
        restart, ///< the user, who wants the program to start again
        system,  ///< the system, which doesn't wait for answers to questions
    };
    /// Quits, after asking the user if necessary. If there are several requests, the last one decides whether
    /// the program restarts. After a request from the system, others are ignored.
    void request(By by);
    /// Call it when the user starts the application again while it is quitting. Usually cancels quitting and
    /// returns true. Returns false if it is too late: the system is ending the application, or everything is
    /// saved and the end is only seconds away.
    bool tryCancel();

    bool isUnderWay() const { return stage_ >= Stage::saving; }
    bool isDone() const { return stage_ == Stage::over; }
    bool isRestart() const { return lastRequest_ == By::restart; }

    /// The longest time for which quitting waits for the speakers to be identified. It is shorter than a
    /// minute, because a new instance waits that long for this one to end.
    static constexpr double speakersLimitSeconds = 45;

private:
    /// The stages of quitting, in order. From `leaving` on, there is no way back.
    enum class Stage {
        running,
        asking,         ///< the user is being asked; the application still runs
        saving,         ///< everything that was said is being transcribed and stored
        savingWhatFits, ///< the same on a full disk; the user has agreed to lose the rest
        leaving,        ///< as `savingWhatFits`, but at the system's request
        over,           ///< the program can end
    };

    void changed(Changes changes) override;
    void begin(Stage stage);
    void advance();
    void finish();
    void cancel();

    AppModel& model_;
    platform::MainLoop& loop_;
    const std::shared_ptr<Mailbox> mailbox_;
    const std::function<bool()> confirm_;
    const std::function<void()> end_;
    Stage stage_ = Stage::running;
    By lastRequest_ = By::user;
    std::optional<double> savedAt_; ///< when everything was saved except the speakers, by the steady clock
};

} // namespace lavena
