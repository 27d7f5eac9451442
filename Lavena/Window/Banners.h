#pragma once

#include "Lavena/Controls/View.h"

class QPushButton;

namespace lavena {

class Label;
class LineLabel;
class SymbolLabel;

/// A line at the top of the window that says that a meeting is being recorded or transcribed. It is shown
/// while the window shows something else, another meeting or the setup page.
class RecordingBanner : public View<> {
public:
    explicit RecordingBanner(AppModel& model);

private:
    void changed(Changes changes) override;
    void paintEvent(QPaintEvent* event) override;

    LineLabel* title_;
    QPushButton* stop_;
};

/// A line at the top of the window with the latest message to the user, usually an error. It stays until the
/// user closes it, the error no longer applies or a recording starts.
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
