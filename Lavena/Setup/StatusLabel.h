#pragma once

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Spinner.h"
#include "Lavena/Model/AppState.h"

#include <QProgressBar>

#include <string>
#include <string_view>

namespace lavena {

/// A coloured symbol, followed by a status in words.
class StatusLabel : public QWidget {
public:
    StatusLabel();

    void set(Symbol symbol, Style::Colour colour, std::string_view text);
    void setWaiting(std::string_view text); ///< shows a spinner instead of the symbol
    StatusLabel* withSelectableText();      ///< lets the user select the text; returns this label

private:
    SymbolLabel* symbol_;
    Spinner* spinner_;
    Label* text_;
};

/// Shows the state of the speech model, and if it couldn't be prepared, the reason.
class ModelStatusView : public QWidget {
public:
    ModelStatusView();

    void set(const ModelStatus& status);
    /// Returns the title for a button that brings the model closer to being ready, such as "Retry". Returns
    /// an empty text if the user can only wait, or the model is ready.
    static std::string action(const ModelStatus& status);

private:
    StatusLabel* state_;
    Label* message_;
    QProgressBar* progress_;
};

} // namespace lavena
