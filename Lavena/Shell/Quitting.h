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
        restart, ///< the user, too: the program is to start again
        system,  ///< which has no time for questions
    };
    /// The last one tells whether it starts again, but after the system's none counts.
    void request(By by);
    /// For who starts the application again before it has ended. Whether it goes on for him: not where the
    /// system ends it, nor where all is written down and the end a matter of seconds.
    bool stay();

    bool isUnderWay() const { return stage_ >= Stage::saving; }
    bool isDone() const { return stage_ == Stage::over; }
    bool isRestart() const { return lastRequest_ == By::restart; }

    /// How long the end waits for the speakers of a long meeting on a slow computer. Less than a new start
    /// waits for that end.
    static constexpr double speakersLimitSeconds = 45;

private:
    /// In their order: from `leaving` on there is no way back.
    enum class Stage {
        running,
        asking,         ///< and running on
        saving,         ///< all that was said
        savingWhatFits, ///< on a full disk, as the user has agreed
        leaving,        ///< the same, as the system wants it
        over,
    };

    void changed(Changes changes) override;
    void begin(Stage stage);
    void goOn();
    void finish();
    void giveUp();

    AppModel& model_;
    platform::MainLoop& loop_;
    const std::shared_ptr<Mailbox> mailbox_;
    const std::function<bool()> confirm_;
    const std::function<void()> end_;
    Stage stage_ = Stage::running;
    By lastRequest_ = By::user;
    std::optional<double> savedAt_; ///< since when the end waits for nothing but speakers
};

} // namespace lavena
