#pragma once

#include "Lavena/Controls/View.h"

#include <QPointer>
#include <QTimer>

class QToolButton;

namespace lavena {

class Label;
class LineLabel;
class SymbolButton;
class Utterances;

/// Shows a meeting: its title, buttons for its transcript, its status, and who said what. During a recording,
/// the newest utterance stays visible, unless the user has scrolled up to read.
class TranscriptView : public View<> {
public:
    explicit TranscriptView(AppModel& model);

    QSize minimumSizeHint() const override;

private:
    void changed(Changes changes) override;
    void segmentsReplaced() override;
    void segmentInserted(std::size_t index) override;
    void updatePlaceholder();
    void copyTranscript();

    LineLabel* title_;
    SymbolButton *copy_, *export_, *more_;
    Utterances* utterances_;
    Label* placeholder_;
    QWidget* jumpToLatest_; ///< a button that scrolls to new utterances, shown while there are any
};

} // namespace lavena
