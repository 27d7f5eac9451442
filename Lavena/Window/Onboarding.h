#pragma once

#include "Lavena/Controls/View.h"

class QComboBox;
class QPushButton;
class QRadioButton;

namespace lavena {

class Switch;

/// The questions of the first run, over all else in the window. Only their answer ends them.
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
    bool isOpen_ = false; ///< the choices are the user's
};

} // namespace lavena
