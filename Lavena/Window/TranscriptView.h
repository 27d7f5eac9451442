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

/// The meeting shown: its title and what can be done with it, how it stands, and who said what. While it is
/// recorded the list follows, unless the user reads further up.
class TranscriptView : public View<> {
public:
    explicit TranscriptView(AppModel& model);

    QSize minimumSizeHint() const override;

private:
    void changed(Changes changes) override;
    void segmentsReplaced() override;
    void segmentInserted(std::size_t index) override;
    void showEmptiness();
    void copyTranscript();

    LineLabel* title_;
    SymbolButton *copy_, *share_, *more_;
    Utterances* utterances_;
    Label* empty_;
    QWidget* jump_; ///< shown while there is something new below
};

} // namespace lavena
