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

/// Quits the application as soon as nothing can be lost: stops and transcribes the recording, then identifies
/// its speakers, because their sound is only in memory. What doesn't fit on a full disk is lost only if the
/// user agrees or the system insists. For the main loop's thread only.
class Quitting : AppObserver {
public:
    /// `confirm` asks the user whether the recording may be stopped and unsaved utterances may be lost; `end`
    /// is called once, at the end.
    Quitting(AppModel& model, platform::MainLoop& loop, std::function<bool()> confirm,
             std::function<void()> end);
    ~Quitting() override;

    enum class By {
        user,
        restart, ///< also the user: the program starts again afterwards
        system,  ///< which has no time for questions
    };
    /// The last request decides whether the program restarts. After one from the system, others are ignored.
    void request(By by);
    /// Call it when the user starts the application again before it has ended. Cancels quitting and returns
    /// true, unless the system ends it or everything is saved and the end is only seconds away.
    bool tryCancel();

    bool isUnderWay() const { return stage_ >= Stage::saving; }
    bool isDone() const { return stage_ == Stage::over; }
    bool isRestart() const { return lastRequest_ == By::restart; }

    /// How long quitting waits for the speakers of a long meeting on a slow computer. Shorter than the time
    /// for which a new instance waits for this one.
    static constexpr double speakersLimitSeconds = 45;

private:
    /// In order; from `leaving` on, there is no way back.
    enum class Stage {
        running,
        asking,         ///< the application still runs
        saving,         ///< everything that was said
        savingWhatFits, ///< on a full disk, as the user has agreed
        leaving,        ///< the same, as the system demands it
        over,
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
    std::optional<double> savedAt_; ///< since when only the speakers are missing
};

} // namespace lavena
