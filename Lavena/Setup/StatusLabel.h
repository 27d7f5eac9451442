#pragma once

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Spinner.h"
#include "Lavena/Model/AppState.h"

#include <QProgressBar>

#include <string>
#include <string_view>

namespace lavena {

/// A status in one sentence, after a coloured symbol.
class StatusLabel : public QWidget {
public:
    StatusLabel();

    void set(Symbol symbol, Style::Colour colour, std::string_view text);
    void setWaiting(std::string_view text); ///< after a spinner
    StatusLabel* selectable();

private:
    SymbolLabel* symbol_;
    Spinner* spinner_;
    Label* text_;
};

/// The state of the speech model, and why it isn't ready.
class ModelStatusView : public QWidget {
public:
    ModelStatusView();

    void set(const ModelStatus& status);
    /// Returns the title of a button for the next step towards a ready model; empty if there is none.
    static std::string action(const ModelStatus& status);

private:
    StatusLabel* state_;
    Label* message_;
    QProgressBar* progress_;
};

} // namespace lavena
