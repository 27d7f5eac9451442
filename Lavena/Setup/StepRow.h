#pragma once

#include "Lavena/Controls/Label.h"

#include <functional>
#include <string>
#include <string_view>

class QPushButton;

namespace lavena {

/// A row for one of the steps that prepare the application, such as downloading the speech model. If the user
/// can do something now, the row ends with a button, otherwise with the state of the step.
class StepRow : public QWidget {
public:
    enum class State { done, todo, inProgress, optional, failed };

    StepRow(std::string_view title, std::function<void()> onAction);

    /// `action` is the button's text. If it is empty or the step is done, there is no button.
    void set(State state, std::string_view action);

private:
    SymbolLabel* symbol_;
    Label* stateLabel_;
    QPushButton* action_;
};

} // namespace lavena
