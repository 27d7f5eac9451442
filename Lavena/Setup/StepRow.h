#pragma once

#include "Lavena/Controls/Label.h"

#include <functional>
#include <string>
#include <string_view>

class QPushButton;

namespace lavena {

/// One of the steps that lead to the first transcript. At its end stands what the user can do, or else how it
/// stands.
class StepRow : public QWidget {
public:
    enum class State { done, todo, inProgress, optional, failed };

    StepRow(std::string_view title, std::function<void()> onAction);

    void set(State state, std::string_view action); ///< no action where its title is empty

private:
    SymbolLabel* symbol_;
    Label* state_;
    QPushButton* action_;
};

} // namespace lavena
