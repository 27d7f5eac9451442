#pragma once

#include "Lavena/Controls/Symbols.h"

#include <QPushButton>
#include <QToolButton>

#include <functional>
#include <string_view>

namespace lavena {

/// A button with a text. The one main button of a place is filled: `setDefault(true)`; one that should stay
/// in the background has neither box nor strong colour: `setFlat(true)`.
QPushButton* makeButton(std::string_view title, std::function<void()> onPress = {});

/// Return is for the main button of the place, also on desktops where this control would take it.
void leaveReturn(QWidget* control);

/// Just a symbol; its name is the tooltip, and what a screen reader says.
class SymbolButton : public QToolButton {
public:
    SymbolButton(Symbol symbol, std::string_view name, std::function<void()> onPress = {});

    void setSymbol(Symbol symbol, std::string_view name);
};

} // namespace lavena
