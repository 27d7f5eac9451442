#pragma once

#include "Lavena/Controls/View.h"

class QPushButton;

namespace lavena {

class Label;
class LineLabel;
class SymbolLabel;

/// Shown while a meeting is being recorded or transcribed and another one, or the setup, is on screen.
class RecordingBanner : public View<> {
public:
    explicit RecordingBanner(AppModel& model);

private:
    void changed(Changes changes) override;
    void paintEvent(QPaintEvent* event) override;

    LineLabel* title_;
    QPushButton* stop_;
};

/// Shows the model's last message until the user closes it.
class MessageBanner : public View<> {
public:
    explicit MessageBanner(AppModel& model);

private:
    void changed(Changes changes) override;
    void paintEvent(QPaintEvent* event) override;

    SymbolLabel* symbol_;
    Label* message_;
};

} // namespace lavena
