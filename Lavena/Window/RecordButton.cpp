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
    line->setSpacing(Style::step(1.25));
    progress_->setWordWrap(false);
    for (QWidget* part :
         {static_cast<QWidget*>(button_), static_cast<QWidget*>(spinner_), static_cast<QWidget*>(progress_)})
        line->addWidget(part);
    showState(state().recording);
}

void RecordButton::press() {
    const RecordingState& recording = state().recording;
    if (recording.isIdle())
        StartFlow::run(model_, window(), [] {}); // who sees the button sees the window
    else if (recording.isRecording())
        model_.stopMeeting(AppModel::StopReason::manual);
}

void RecordButton::changed(Changes changes) {
    // The counts of the recording come with the same change, much more often.
    if (changes.has(Change::recording) && state().recording != shown_) showState(state().recording);
}

void RecordButton::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) showState(state().recording);
}

void RecordButton::showState(const RecordingState& recording) {
    using Style::Colour;
    shown_ = recording;
    const bool isButton = recording.isIdle() || recording.isRecording();
    button_->setVisible(isButton);
    spinner_->setVisible(!isButton);
    progress_->setVisible(!isButton);
    if (!isButton)
        return progress_->setText(recording.kind == RecordingState::Case::starting ? L::starting()
                                                                                   : L::stopping());

    const std::string title = recording.isIdle() ? L::startMeeting() : L::stopMeeting();
    const Colour colour = recording.isIdle() ? Colour::text : Colour::recording;
    button_->setText(plainForButton(title));
    setPlainToolTip(*button_, title);
    button_->setIcon(symbol(recording.isIdle() ? Symbol::recordCircle : Symbol::stopCircleFilled, colour));
    QPalette palette;
    palette.setColor(QPalette::ButtonText, Style::colour(colour));
    button_->setPalette(palette);
}

} // namespace lavena
