#pragma once

#include "Lavena/Controls/Label.h"

#include <functional>
#include <string>
#include <string_view>

class QPushButton;

namespace lavena {

/// One of the steps to the first transcript. It ends with a button if the user can do something, otherwise
/// with the step's state.
class StepRow : public QWidget {
public:
    enum class State { done, todo, inProgress, optional, failed };

    StepRow(std::string_view title, std::function<void()> onAction);

    void set(State state, std::string_view action); ///< without a button if `action` is empty

private:
    SymbolLabel* symbol_;
    Label* state_;
    QPushButton* action_;
};

} // namespace lavena
