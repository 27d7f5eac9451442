#include "Lavena/Shell/Quitting.h"

#include "Lavena/Model/AppModel.h"
#include "Lavena/Model/Background.h"

namespace lavena {

Quitting::Quitting(AppModel& model, platform::MainLoop& loop, std::function<bool()> confirm,
                   std::function<void()> end)
    : model_(model),
      loop_(loop),
      mailbox_(std::make_shared<Mailbox>(loop)),
      confirm_(std::move(confirm)),
      end_(std::move(end)) {
    model.addObserver(*this);
}

Quitting::~Quitting() {
    mailbox_->close();
    model_.removeObserver(*this);
}

void Quitting::request(Reason reason) {
    if (stage_ >= Stage::forced) return;
    lastRequest_ = reason;
    if (reason == Reason::system) return begin(Stage::forced);
    if (stage_ != Stage::notBegun) return;
    if (model_.state().isAllSaved()) return begin(Stage::finishing); // nothing to ask about

    stage_ = Stage::asking;
    const bool warnsOfLoss = !model_.state().unsavedReason.empty();
    const bool isConfirmed = confirm_(); // the event loop runs meanwhile
    if (stage_ != Stage::asking) return; // the system has requested to quit meanwhile
    stage_ = Stage::notBegun;
    if (isConfirmed) begin(warnsOfLoss ? Stage::finishingWithLoss : Stage::finishing);
}

bool Quitting::tryCancel() {
    if (!isUnderWay()) return true;
    if (stage_ >= Stage::forced) return false;
    // The user has started a new instance. If everything is saved, only the speakers remain to be identified.
    // The new instance then waits for that and takes over, because it may be a newer version. But if the
    // speakers have already taken ten seconds, quitting is cancelled: the user would wait too long.
    constexpr double slowAfterSeconds = 10;
    const bool isSlow = savedAt_ && loop_.steadySeconds() >= *savedAt_ + slowAfterSeconds;
    if (model_.state().isAllSaved() && !isSlow) return false;
    cancel();
    model_.rearmAutomaticStart();
    return true;
}

void Quitting::begin(Stage stage) {
    stage_ = stage;
    model_.setQuitting(true);
    advance();
}

void Quitting::changed(Changes changes) {
    if (changes.has(Change::recording | Change::identifying)) advance();
}

void Quitting::advance() {
    if (!isUnderWay()) return;
    const AppState& state = model_.state();
    if (state.recording.isRecording()) model_.stopMeeting(AppModel::StopReason::manual);
    if (!state.recording.isIdle()) return;
    const bool isDiskFull = !state.unsavedReason.empty();
    if (stage_ == Stage::finishing && isDiskFull)
        // The disk has become full, although the user was told that everything would be saved. So ask again.
        // That has to wait for the next turn of the loop: a question opened from here would keep this change
        // from the other observers.
        return mailbox_->post([this] {
            if (stage_ != Stage::finishing) return;
            cancel();
            request(lastRequest_);
        });
    if (state.identifyingSpeakers.empty() || isDiskFull) return finish(); // speakers wouldn't fit either
    if (savedAt_) return;
    savedAt_ = loop_.steadySeconds();
    mailbox_->after(maxIdentifyingSeconds, [this, since = savedAt_] {
        const bool wasCancelled = savedAt_ != since; // quitting again would set a new time
        if (!wasCancelled) finish();
    });
}

void Quitting::finish() {
    if (isDone()) return;
    stage_ = Stage::over;
    end_();
}

void Quitting::cancel() {
    stage_ = Stage::notBegun;
    savedAt_.reset();
    model_.setQuitting(false);
}

} // namespace lavena
