#include "Lavena/Window/RecordButton.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Spinner.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/StartFlow.h"

#include <QEvent>
#include <QHBoxLayout>

namespace lavena {

RecordButton::RecordButton(AppModel& model)
    : View(model), button_(makeButton({}, [this] { press(); })), spinner_(new Spinner), progress_(new Label) {
    auto* line = new QHBoxLayout(this);
    line->setContentsMargins({});
    line->setSpacing(Style::layoutUnits(1.25));
    progress_->setWordWrap(false);
    for (QWidget* part :
         {static_cast<QWidget*>(button_), static_cast<QWidget*>(spinner_), static_cast<QWidget*>(progress_)})
        line->addWidget(part);
    showState(state().recording);
}

void RecordButton::press() {
    const RecordingState& recording = state().recording;
    const auto openWindow = [] {}; // the window with this button is open already
    if (recording.mayStart())
        StartFlow::run(model_, window(), openWindow);
    else if (recording.isRecording())
        model_.stopMeeting(AppModel::StopReason::manual);
}

void RecordButton::changed(Changes changes) {
    // Change::recording also reports the number of waiting utterances, which changes much more often.
    if (changes.has(Change::recording) && state().recording != shownRecording_) showState(state().recording);
}

void RecordButton::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) showState(state().recording);
}

void RecordButton::showState(const RecordingState& recording) {
    using Style::Colour;
    shownRecording_ = recording;
    const bool isRecording = recording.isRecording();
    const bool isBusy = !isRecording && (recording.isAppQuitting || !recording.isIdle());
    spinner_->setVisible(isBusy);
    progress_->setVisible(isBusy);
    // While the application quits, the progress is shown even if nothing is left to transcribe: the speakers
    // are then still being identified.
    progress_->setText(recording.isIdle()                                 ? L::identifyingSpeakers()
                       : recording.kind == RecordingState::Case::starting ? L::starting()
                                                                          : L::stopping());

    const std::string title = isRecording ? L::stopMeeting() : L::startMeeting();
    const Colour colour = isRecording ? Colour::recording : Colour::text;
    button_->setVisible(isRecording || recording.mayStart());
    button_->setText(escapedForButton(title));
    setPlainToolTip(*button_, title);
    button_->setIcon(symbol(isRecording ? Symbol::stopCircleFilled : Symbol::recordCircle, colour));
    QPalette palette;
    palette.setColor(QPalette::ButtonText, Style::colour(colour));
    button_->setPalette(palette);
}

} // namespace lavena
