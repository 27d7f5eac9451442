#include "Lavena/Shell/Quitting.h"

#include "Lavena/Model/AppModel.h"
#include "Lavena/Model/Background.h"

#include <utility>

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

void Quitting::request(By by) {
    if (stage_ >= Stage::leaving) return;
    lastRequest_ = by;
    if (by == By::system) return begin(Stage::leaving);
    if (stage_ != Stage::running) return;
    if (model_.state().isAllSaved()) return begin(Stage::saving);

    stage_ = Stage::asking;
    const bool warnsOfLoss = !model_.state().unsavedReason.empty();
    const bool isConfirmed = confirm_(); // the event loop runs meanwhile
    if (stage_ != Stage::asking) return; // the system has ended the application meanwhile
    stage_ = Stage::running;
    if (isConfirmed) begin(warnsOfLoss ? Stage::savingWhatFits : Stage::saving);
}

bool Quitting::tryCancel() {
    // Once everything is saved, the new instance takes over, because it may be a newer version. But if
    // identifying the speakers takes longer than this, quitting is cancelled: the user would wait too long
    // for a window.
    constexpr double slowAfterSeconds = 10;
    if (!isUnderWay()) return true;
    const bool isSlow = savedAt_ && loop_.steadySeconds() >= *savedAt_ + slowAfterSeconds;
    if (stage_ >= Stage::leaving || (model_.state().isAllSaved() && !isSlow)) return false;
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
    if (stage_ == Stage::saving && !state.unsavedReason.empty())
        // The disk has become full, although the user was told that everything would be saved. So ask again.
        // That has to wait for the next turn of the loop: a question opened from here would keep this change
        // from the other observers.
        return mailbox_->post([this] {
            if (stage_ != Stage::saving) return;
            cancel();
            request(lastRequest_);
        });
    if (state.identifyingSpeakers.empty() || !state.unsavedReason.empty())
        return finish(); // the disk has no space for the speakers either
    if (savedAt_) return;
    savedAt_ = loop_.steadySeconds();
    mailbox_->after(speakersLimitSeconds, [this, since = savedAt_] {
        if (savedAt_ == since) finish();
    });
}

void Quitting::finish() {
    if (std::exchange(stage_, Stage::over) != Stage::over) end_();
}

void Quitting::cancel() {
    stage_ = Stage::running;
    savedAt_.reset();
    model_.setQuitting(false);
}

} // namespace lavena
