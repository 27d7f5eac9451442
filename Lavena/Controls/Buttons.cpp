#include "Lavena/Controls/Buttons.h"

#include "Lavena/Controls/Label.h"

namespace lavena {

QPushButton* makeButton(std::string_view title, std::function<void()> onPress) {
    auto* button = new QPushButton(plainForButton(title));
    button->setAutoDefault(false);
    if (onPress) QObject::connect(button, &QPushButton::clicked, button, std::move(onPress));
    return button;
}

SymbolButton::SymbolButton(Symbol symbol, std::string_view name, std::function<void()> onPress) {
    setAutoRaise(true);
    setFocusPolicy(Qt::TabFocus);
    setSymbol(symbol, name);
    if (onPress) connect(this, &QToolButton::clicked, this, std::move(onPress));
}

void SymbolButton::setSymbol(Symbol symbol, std::string_view name) {
    setIcon(lavena::symbol(symbol, Style::Colour::softer));
    setPlainToolTip(*this, name);
    setAccessibleName(plain(name));
}

} // namespace lavena
