#pragma once

#include "Lavena/Controls/View.h"

#include <QBasicTimer>

namespace lavena {

class Label;
class Spinner;
class SymbolLabel;

/// Says what is happening with the meeting shown or, once it is finished, when it took place.
class StatusLine : public View<> {
public:
    explicit StatusLine(AppModel& model);

private:
    void changed(Changes changes) override;
    void timerEvent(QTimerEvent* event) override;
    void showRunningTime();

    SymbolLabel* symbol_;
    Spinner* spinner_;
    Label *text_, *time_;
    // The next two labels are shortened if there is no room.
    Label* backlogCount_; ///< how many utterances wait to be recognised
    Label* echoCount_;    ///< how many utterances were left out as echoes
    QBasicTimer clock_;   ///< runs during a recording, to show how long it has lasted
};

} // namespace lavena
