#pragma once

#include "Lavena/Controls/View.h"

class QPushButton;

namespace lavena {

class Label;
class Spinner;

/// Starts a transcription by hand, and stops a running one. Shows the progress while it starts or ends.
class RecordButton : public View<> {
public:
    explicit RecordButton(AppModel& model);

    void press(); ///< does nothing while the progress is shown

private:
    void changed(Changes changes) override;
    void changeEvent(QEvent* event) override;
    void showState(const RecordingState& recording);

    RecordingState shown_;
    QPushButton* button_;
    Spinner* spinner_;
    Label* progress_;
};

} // namespace lavena
