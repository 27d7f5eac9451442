#pragma once

#include "Lavena/Controls/Symbols.h"

#include <QPushButton>
#include <QToolButton>

#include <functional>
#include <string_view>

namespace lavena {

/// Makes a button with a text. `setDefault(true)` fills it, for the main button of a view; `setFlat(true)`
/// removes its box and strong colour, for one that should stay in the background.
QPushButton* makeButton(std::string_view title, std::function<void()> onPress = {});

/// Leaves the Return key to the main button, even on desktops where this control would use it.
void ignoreReturnKey(QWidget* control);

/// A button with only a symbol. Its name is the tooltip, and what a screen reader says.
class SymbolButton : public QToolButton {
public:
    SymbolButton(Symbol symbol, std::string_view name, std::function<void()> onPress = {});

    void setSymbol(Symbol symbol, std::string_view name);
};

} // namespace lavena
