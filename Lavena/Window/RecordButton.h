#pragma once

#include "Lavena/Controls/View.h"

class QPushButton;

namespace lavena {

class Label;
class Spinner;

/// A button that starts a recording by hand or stops the running one. While a recording starts, a text about
/// the progress replaces the button. While one is still being transcribed, the text is beside the button.
class RecordButton : public View<> {
public:
    explicit RecordButton(AppModel& model);

    void press(); ///< as if the user clicked it; does nothing while the button is hidden

private:
    void changed(Changes changes) override;
    void changeEvent(QEvent* event) override;
    void showState(const RecordingState& recording);

    RecordingState shownRecording_; ///< the state that the button shows
    QPushButton* button_;
    Spinner* spinner_;
    Label* progress_;
};

} // namespace lavena
