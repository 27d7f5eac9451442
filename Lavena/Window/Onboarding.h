#pragma once

#include "Lavena/Controls/View.h"

class QComboBox;
class QPushButton;
class QRadioButton;

namespace lavena {

class Switch;

/// The questions of the first run, on top of everything in the window. They stay until they are answered.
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
    bool isOpen_ = false; ///< the user may have changed the choices
};

} // namespace lavena
