#include "Lavena/Window/StatusLine.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Spinner.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include <QHBoxLayout>

namespace lavena {

namespace {

std::string finishedSummary(const Meeting& meeting) {
    return L::shortDate(meeting.startedAt) + " · " +
           L::duration(meeting.endedAt.value_or(meeting.startedAt) - meeting.startedAt);
}

} // namespace

StatusLine::StatusLine(AppModel& model)
    : View(model),
      symbol_(new SymbolLabel(Symbol::recordCircleFilled, Style::Colour::recording)),
      spinner_(new Spinner),
      text_(new Label),
      time_(new Label({}, Style::Colour::secondaryText)),
      backlogCount_(new LineLabel({}, Style::Colour::secondaryText)),
      echoCount_(new LineLabel({}, Style::Colour::secondaryText)) {
    auto* line = new QHBoxLayout(this);
    line->setContentsMargins({});
    line->setSpacing(Style::layoutUnits(2));
    for (QWidget* part :
         std::initializer_list<QWidget*>{symbol_, spinner_, text_, time_, backlogCount_, echoCount_})
        line->addWidget(part);
    line->addStretch();
    for (Label* label : {text_, time_}) label->setWordWrap(false);
    changed(Changes::all());
}

void StatusLine::changed(Changes changes) {
    if (!changes.has(Change::meeting | Change::recording | Change::identifying)) return;
    const auto& meeting = state().meeting;
    const RecordingState& recording = state().recording;
    const bool isLive = meeting && recording.isProcessing(meeting->id); // recorded or still transcribed
    const bool isRecording = isLive && !recording.finishing.contains(meeting->id);
    const bool isIdentifying = meeting && !isLive && state().identifyingSpeakers.contains(meeting->id);
    const auto show = [](Label* label, const std::string& text) {
        label->setText(text);
        label->setVisible(!text.empty());
    };
    symbol_->setVisible(isRecording);
    spinner_->setVisible((isLive && !isRecording) || isIdentifying);
    text_->setColour(isLive || isIdentifying ? Style::Colour::text : Style::Colour::secondaryText);
    show(text_, !meeting        ? ""
                : isRecording   ? L::recording()
                : isLive        ? L::stopping()
                : isIdentifying ? L::identifyingSpeakers()
                                : finishedSummary(*meeting));
    const std::int64_t backlog = isLive ? state().backlog.at(meeting->id) : 0;
    // The backlog includes the utterance being recognised, so others are waiting only from 2 on.
    show(backlogCount_, backlog >= 2 ? L::backlog(backlog) : "");
    show(echoCount_,
         isRecording && state().echoSuppressed >= 1 ? L::echoSuppressed(state().echoSuppressed) : "");
    time_->setVisible(isRecording);
    if (!isRecording) return clock_.stop();
    showRunningTime();
    if (!clock_.isActive()) clock_.start(1000, this);
}

void StatusLine::timerEvent(QTimerEvent*) { showRunningTime(); }

void StatusLine::showRunningTime() {
    if (state().meeting)
        time_->setText(TranscriptFormatter::timestamp(model_.steadyNow() - state().meeting->startedAt));
}

} // namespace lavena
