#pragma once

#include "Lavena/Controls/Symbols.h"

#include <QPushButton>
#include <QToolButton>

#include <functional>
#include <string_view>

namespace lavena {

/// Makes a button with a text. Call `setDefault(true)` for the main button of a view, which is filled with
/// colour. Call `setFlat(true)` for a button that shouldn't stand out: it has no box.
QPushButton* makeButton(std::string_view title, std::function<void()> onPress = {});

/// Makes the Return key press the main button even while this control has the focus. On some desktops, the
/// control would use the key itself.
void ignoreReturnKey(QWidget* control);

/// A button with only a symbol. Its name is the tooltip, and what a screen reader says.
class SymbolButton : public QToolButton {
public:
    SymbolButton(Symbol symbol, std::string_view name, std::function<void()> onPress = {});

    void setSymbol(Symbol symbol, std::string_view name);
};

} // namespace lavena
