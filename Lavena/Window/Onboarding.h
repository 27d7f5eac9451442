#pragma once

#include "Lavena/Controls/View.h"

class QComboBox;
class QPushButton;
class QRadioButton;

namespace lavena {

class Switch;

/// Asks the questions of the first run: whether to transcribe calls automatically, in which language, and
/// whether to check for updates. Until the user has answered them, only the window's menus can be used.
class Onboarding : public View<> {
public:
    explicit Onboarding(AppModel& model);

private:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

    QRadioButton *manualStart_, *automaticStart_; ///< who starts a transcription: the user or Lavena
    QComboBox* language_;
    Switch* updates_;
    QPushButton* continue_;
    bool isOpen_ = false; ///< while true, showing the window again doesn't reset the answers
};

} // namespace lavena
