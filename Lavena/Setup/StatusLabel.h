#pragma once

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Spinner.h"
#include "Lavena/Model/AppState.h"

#include <QProgressBar>

#include <string>
#include <string_view>

namespace lavena {

/// How something stands, in one sentence behind a coloured symbol.
class StatusLabel : public QWidget {
public:
    StatusLabel();

    void set(Symbol symbol, Style::Colour colour, std::string_view text);
    void setWaiting(std::string_view text); ///< behind a spinner
    StatusLabel* selectable();

private:
    SymbolLabel* symbol_;
    Spinner* spinner_;
    Label* text_;
};

/// How far the speech model is, and why it isn't ready.
class ModelStatusView : public QWidget {
public:
    ModelStatusView();

    void set(const ModelStatus& status);
    /// What the user can do to bring the model forward: a button's title, empty when it is nothing.
    static std::string action(const ModelStatus& status);

private:
    StatusLabel* state_;
    Label* message_;
    QProgressBar* progress_;
};

} // namespace lavena
