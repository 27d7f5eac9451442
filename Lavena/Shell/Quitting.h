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

/// Quits the application without losing what was said. First stops the recording, and transcribes and stores
/// the rest of it. Then identifies its speakers, because the sound of their voices is only in memory. If the
/// disk is full, utterances are lost only if the user agrees or the system ends the session.
///
/// For the main loop's thread only.
class Quitting : AppObserver {
public:
    /// `confirm` asks the user before a recording is stopped or unsaved utterances are lost, and returns
    /// whether they agree. `end` is called once, when the program can end.
    Quitting(AppModel& model, platform::MainLoop& loop, std::function<bool()> confirm,
             std::function<void()> end);
    ~Quitting() override;

    enum class Reason {
        user,    ///< the user has asked for it
        restart, ///< the user wants the program to end and start again
        system,  ///< the system ends the session, and doesn't wait for answers to questions
    };
    /// Quits, after asking the user if necessary. If there are several requests, the last one decides whether
    /// the program restarts. After a request from the system, others are ignored.
    void request(Reason reason);
    /// Call it when the user starts the application again while it is quitting. Usually cancels quitting and
    /// returns true. Returns false if it is too late: the system is ending the application, or everything is
    /// saved and the end is only seconds away.
    bool tryCancel();

    bool isUnderWay() const { return stage_ >= Stage::finishing; } ///< also true once it is done
    bool isDone() const { return stage_ == Stage::over; }          ///< whether the program can end
    bool isRestart() const { return lastRequest_ == Reason::restart; }

    /// The longest time for which quitting waits for the speakers to be identified. A new instance waits a
    /// minute for this one to end, so it is shorter than that.
    static constexpr double maxIdentifyingSeconds = 45;

private:
    /// The stages of quitting, in order. From `forced` on, there is no way back.
    enum class Stage {
        notBegun,          ///< the application isn't quitting
        asking,            ///< the user is being asked; the application still runs
        finishing,         ///< what was said is being transcribed and stored, then its speakers identified
        finishingWithLoss, ///< as `finishing`, but the user has agreed to lose what a full disk can't hold
        forced,            ///< as `finishingWithLoss`, but at the system's request
        over,              ///< the program can end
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
    Stage stage_ = Stage::notBegun;
    Reason lastRequest_ = Reason::user;
    /// The time from which everything is saved and only the speakers remain to be identified, in seconds of
    /// the steady clock.
    std::optional<double> savedAt_;
};

} // namespace lavena
