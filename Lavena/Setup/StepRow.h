#pragma once

#include "Lavena/Controls/Label.h"

#include <functional>
#include <string>
#include <string_view>

class QPushButton;

namespace lavena {

/// A row for one of the steps that lead to the first transcript, such as downloading the speech model. If the
/// user can do something now, the row ends with a button, otherwise with the state of the step.
class StepRow : public QWidget {
public:
    enum class State { done, todo, inProgress, optional, failed };

    StepRow(std::string_view title, std::function<void()> onAction);

    void set(State state, std::string_view action); ///< `action` is the button's text; no button if empty

private:
    SymbolLabel* symbol_;
    Label* state_;
    QPushButton* action_;
};

} // namespace lavena
