#include "Lavena/Shell/MenuContent.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Shell/Quitting.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/StartFlow.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

namespace lavena {

/// The panel that `openPanel` opens is the main window.
MenuContent::MenuContent(AppModel& model, Quitting& quitting, std::function<void()> openPanel,
                         std::function<QWidget*()> visibleWindow)
    : View(model), quitting_(quitting) {
    status_ = addAction("");
    status_->setEnabled(false);
    statusSeparator_ = addSeparator();
    addAction(escapedForButton(L::openPanel()), openPanel);
    addAction(escapedForButton(L::openTranscriptFolder()), QKeySequence("Ctrl+Shift+O"),
              [&model] { model.showTranscriptFolder(); });
    addSeparator();
    backlog_ = addAction("");
    backlog_->setEnabled(false);
    record_ = addAction("", [&model, openPanel, visibleWindow = std::move(visibleWindow)] {
        if (model.state().recording.isRecording())
            model.stopMeeting(AppModel::StopReason::manual);
        else
            StartFlow::run(model, visibleWindow(), openPanel);
    });
    autoRecord_ = addAction(escapedForButton(L::autoMenuToggle()));
    autoRecord_->setCheckable(true);
    connect(autoRecord_, &QAction::triggered, this, [&model](bool isOn) {
        model.update([isOn](LavenaSettings& settings) { settings.autoRecord = isOn; });
    });
    addSeparator();
    addAction(escapedForButton(L::openSetup()), QKeySequence("Ctrl+,"), [&model, openPanel] {
        model.setSelection(SidebarItem::setup());
        openPanel();
    });
    addAction(escapedForButton(L::quit()), QKeySequence("Ctrl+Q"),
              [&quitting] { quitting.request(Quitting::Reason::user); });

    connect(this, &QMenu::aboutToShow, this, [this] { refresh(); });
    refresh();
}

void MenuContent::changed(Changes changes) {
    if (changes.has(Change::recording | Change::readiness | Change::settings | Change::meetings)) refresh();
}

void MenuContent::refresh() {
    const std::string status = statusLine();
    status_->setText(menuText(status));
    status_->setVisible(!status.empty());
    statusSeparator_->setVisible(!status.empty());

    const RecordingState& recording = state().recording;
    std::int64_t backlog = 0;
    for (const std::int64_t id : recording.finishing) backlog += state().backlog.at(id);
    // The backlog includes the utterance being recognised, so others are waiting only from 2 on.
    backlog_->setText(menuText(L::stopping() + (backlog >= 2 ? " · " + L::backlog(backlog) : "")));
    backlog_->setVisible(!recording.finishing.empty());

    const bool isStarting = recording.kind == RecordingState::Case::starting;
    record_->setText(escapedForButton(recording.isRecording() ? L::stopMeeting()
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
               TranscriptFormatter::timestamp(model_.steadyNow() - meeting->startedAt);
    if (quitting_.isUnderWay() && !state.identifyingSpeakers.empty()) return L::identifyingSpeakers();
    if (state.activeCallApp) return L::callInProgress(model_.callAppName(*state.activeCallApp));
    if (state.modelStatus.kind == ModelStatus::Case::loading) return L::modelLoading();
    if (state.modelStatus.kind == ModelStatus::Case::downloading)
        return L::modelDownloading(state.modelStatus.fraction);
    return model_.needsSetup() ? L::setupNeedsAttention() : "";
}

/// Returns what to set as an entry's text, so that the menu shows exactly `text`. Some taskbars draw the menu
/// themselves. They take "_" for the mark of a shortcut key, so each "_" is doubled. Qt turns the first "&"
/// into such a mark. An extra "&" in front becomes the first letter's mark, so that any "&" of `text`
/// remains.
QString MenuContent::menuText(std::string_view text) {
    const bool isDrawnByTaskbar = platformMenu() != nullptr;
    if (!isDrawnByTaskbar || text.empty()) return escapedForButton(text);
    return "&" + toQString(text).replace("_", "__");
}

} // namespace lavena
