#include "Lavena/Shell/MenuContent.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Shell/Quitting.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/StartFlow.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

namespace lavena {

MenuContent::MenuContent(AppModel& model, Quitting& quitting, std::function<void()> openPanel,
                         std::function<QWidget*()> visibleWindow)
    : View(model), quitting_(quitting) {
    status_ = addAction("");
    status_->setEnabled(false);
    statusSeparator_ = addSeparator();
    addAction(plainForButton(L::openPanel()), openPanel);
    addAction(plainForButton(L::openTranscriptFolder()), QKeySequence("Ctrl+Shift+O"),
              [&model] { model.showTranscriptFolder(); });
    addSeparator();
    finishing_ = addAction("");
    finishing_->setEnabled(false);
    record_ = addAction("", [&model, openPanel, visibleWindow = std::move(visibleWindow)] {
        if (model.state().recording.isRecording())
            model.stopMeeting(AppModel::StopReason::manual);
        else
            StartFlow::run(model, visibleWindow(), openPanel);
    });
    autoRecord_ = addAction(plainForButton(L::autoMenuToggle()));
    autoRecord_->setCheckable(true);
    connect(autoRecord_, &QAction::triggered, this, [&model](bool isOn) {
        model.update([isOn](LavenaSettings& settings) { settings.autoRecord = isOn; });
    });
    addSeparator();
    addAction(plainForButton(L::openSetup()), QKeySequence("Ctrl+,"), [&model, openPanel] {
        model.setSelection(SidebarItem::setup());
        openPanel();
    });
    addAction(plainForButton(L::quit()), QKeySequence("Ctrl+Q"),
              [&quitting] { quitting.request(Quitting::By::user); });

    connect(this, &QMenu::aboutToShow, this, [this] { refresh(); });
    refresh();
}

void MenuContent::changed(Changes changes) {
    if (changes.has(Change::recording | Change::readiness | Change::settings | Change::meetings)) refresh();
}

void MenuContent::refresh() {
    const std::string status = statusLine();
    status_->setText(textOf(status));
    status_->setVisible(!status.empty());
    statusSeparator_->setVisible(!status.empty());

    const RecordingState& recording = state().recording;
    std::int64_t backlog = 0;
    for (const std::int64_t id : recording.finishing) backlog += state().backlog.at(id);
    // The backlog includes the utterance being recognised, so others are waiting only from 2 on.
    finishing_->setText(textOf(L::stopping() + (backlog >= 2 ? " · " + L::backlog(backlog) : "")));
    finishing_->setVisible(!recording.finishing.empty());

    const bool isStarting = recording.kind == RecordingState::Case::starting;
    record_->setText(plainForButton(recording.isRecording() ? L::stopMeeting()
                                    : isStarting            ? L::starting()
                                                            : L::startMeeting()));
    record_->setEnabled(recording.isRecording() || recording.mayStart());
    autoRecord_->setChecked(state().settings.autoRecord);
}

std::string MenuContent::statusLine() const {
    const AppState& state = this->state();
    if (!state.unsavedReason.empty()) return L::unsavedTitle();
    if (const auto meeting = model_.recordingMeeting(); meeting && state.recording.isRecording())
        return "● " + L::recording() + " · " +
               TranscriptFormatter::timestamp(model_.meetingTime() - meeting->startedAt);
    if (quitting_.isUnderWay() && !state.identifyingSpeakers.empty()) return L::identifyingSpeakers();
    if (state.activeCallApp) return L::callInProgress(model_.callAppName(*state.activeCallApp));
    if (state.modelStatus.kind == ModelStatus::Case::loading) return L::modelLoading();
    if (state.modelStatus.kind == ModelStatus::Case::downloading)
        return L::modelDownloading(state.modelStatus.fraction);
    return model_.needsSetup() ? L::setupNeedsAttention() : "";
}

/// Returns the text in such a way that the menu shows it unchanged. Some panels draw the menu themselves, and
/// take "_" for the mark of a shortcut key, so that is doubled. Qt turns the first "&" into such a mark, so
/// one is put in front to save those in the text.
QString MenuContent::textOf(std::string_view text) {
    if (!platformMenu() || text.empty()) return plainForButton(text);
    return "&" + plain(text).replace("_", "__");
}

} // namespace lavena
