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

/// The meeting shown: its title and actions, its status, and who said what. While it is being recorded, the
/// list follows new utterances unless the user is reading further up.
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
    SymbolButton *copy_, *share_, *more_;
    Utterances* utterances_;
    Label* placeholder_;
    QWidget* jump_; ///< shown while there are new utterances below
};

} // namespace lavena
