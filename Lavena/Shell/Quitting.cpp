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
    if (isUnderWay_) return false;
    if (by == By::user && !model_.state().recording.isIdle()) {
        if (std::exchange(isAsking_, true)) return false;
        const bool isConfirmed = confirm_(); // the loop goes on meanwhile
        isAsking_ = false;
        if (!isConfirmed || isUnderWay_) return false;
    }
    isUnderWay_ = true;
    model_.ignoreCalls();
    goOn();
    return true;
}

void Quitting::changed(Changes changes) {
    if (isUnderWay_ && changes.has(Change::recording | Change::identifying)) goOn();
}

void Quitting::goOn() {
    const AppState& state = model_.state();
    if (state.recording.isRecording()) model_.stopMeeting(AppModel::StopReason::manual);
    if (!state.recording.isIdle()) return;
    const auto end = [this] {
        if (const auto call = std::exchange(end_, nullptr)) call();
    };
    if (state.identifyingSpeakers.empty())
        end();
    else if (!std::exchange(isLimited_, true))
        mailbox_->after(speakersLimitSeconds, end);
}

} // namespace lavena
