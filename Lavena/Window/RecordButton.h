#pragma once

#include "Lavena/Controls/View.h"

class QPushButton;

namespace lavena {

class Label;
class Spinner;

/// Starts a transcription by hand and ends the one that runs; after that it also says what happens.
class RecordButton : public View<> {
public:
    explicit RecordButton(AppModel& model);

    void press(); ///< nothing while it only says what happens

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
