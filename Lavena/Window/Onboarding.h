#pragma once

#include "Lavena/Controls/View.h"

class QComboBox;
class QPushButton;
class QRadioButton;

namespace lavena {

class Switch;

/// Asks the questions of the first run: when to transcribe calls, in which language, and whether to check for
/// updates. They cover the rest of the window until the user answers them.
class Onboarding : public View<> {
public:
    explicit Onboarding(AppModel& model);

private:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

    QRadioButton *byHand_, *automatically_;
    QComboBox* language_;
    Switch* updates_;
    QPushButton* continue_;
    bool isOpen_ = false; ///< whether the user may already have changed something
};

} // namespace lavena
