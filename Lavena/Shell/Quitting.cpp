#include "Lavena/Shell/Quitting.h"

#include "Lavena/Model/AppModel.h"
#include "Lavena/Model/Background.h"

#include <utility>

namespace lavena {

Quitting::Quitting(AppModel& model, platform::MainLoop& loop, std::function<bool()> confirm,
                   std::function<void()> end)
    : model_(model),
      mailbox_(std::make_shared<Mailbox>(loop)),
      confirm_(std::move(confirm)),
      end_(std::move(end)) {
    model.addObserver(*this);
}

Quitting::~Quitting() {
    mailbox_->close();
    model_.removeObserver(*this);
}

bool Quitting::request(By by) {
    mayLose_ |= by == By::system;
    if (isUnderWay_) {
        goOn();
        return false;
    }
    if (by == By::user && !model_.state().isAllSaved() && (!isConfirmed() || isUnderWay_)) return false;
    isUnderWay_ = true;
    model_.setEnding(true);
    goOn();
    return true;
}

/// One question at a time; the loop goes on meanwhile.
bool Quitting::isConfirmed() {
    if (std::exchange(isAsking_, true)) return false;
    const bool tellsOfLoss = !model_.state().unsavedReason.empty();
    const bool isConfirmed = confirm_();
    isAsking_ = false;
    mayLose_ |= isConfirmed && tellsOfLoss;
    return isConfirmed;
}

void Quitting::changed(Changes changes) {
    if (isUnderWay_ && changes.has(Change::recording | Change::identifying)) goOn();
}

void Quitting::goOn() {
    const AppState& state = model_.state();
    if (state.recording.isRecording()) model_.stopMeeting(AppModel::StopReason::manual);
    if (!state.recording.isIdle()) return;
    if (!state.unsavedReason.empty() && !mayLose_) return mailbox_->post([this] { askAgain(); });
    const auto end = [this] {
        if (!isUnderWay_) return;
        if (const auto call = std::exchange(end_, nullptr)) call();
    };
    if (state.identifyingSpeakers.empty() || !state.unsavedReason.empty())
        end(); // the disk takes no speakers either
    else if (!std::exchange(isLimited_, true))
        mailbox_->after(speakersLimitSeconds, end);
}

/// The disk has become full since the user was told that all would be saved.
void Quitting::askAgain() {
    if (!isUnderWay_ || isAsking_ || mayLose_) return;
    if (model_.state().unsavedReason.empty() || isConfirmed()) return goOn();
    if (mayLose_ || isDone()) return; // the system didn't wait for the answer, or all is saved
    isUnderWay_ = isLimited_ = false;
    model_.setEnding(false);
}

} // namespace lavena
