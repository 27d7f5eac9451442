#include "Lavena/Controls/Buttons.h"

#include "Lavena/Controls/Label.h"

#include <QKeyEvent>

namespace lavena {

namespace {

/// Passes the Return key on to the control's parent.
class ReturnKeyFilter : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::KeyPress) return false;
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key != Qt::Key_Return && key != Qt::Key_Enter) return false;
        event->ignore(); // Qt passes an ignored key on to the parent
        return true;     // keeps the key from the control itself
    }
};

/// A button that ignores the second click of a double click. Some people double-click everything, and by the
/// second click, "Stop" may have taken the place of "Start".
class SingleClickButton : public QPushButton {
public:
    using QPushButton::QPushButton;

private:
    void mouseDoubleClickEvent(QMouseEvent*) override {}
};

} // namespace

QPushButton* makeButton(std::string_view title, std::function<void()> onPress) {
    auto* button = new SingleClickButton(escapedForButton(title));
    button->setAutoDefault(false);
    if (onPress) QObject::connect(button, &QPushButton::clicked, button, std::move(onPress));
    return button;
}

void ignoreReturnKey(QWidget* control) { control->installEventFilter(new ReturnKeyFilter(control)); }

SymbolButton::SymbolButton(Symbol symbol, std::string_view name, std::function<void()> onPress) {
    setAutoRaise(true);
    setFocusPolicy(Qt::TabFocus);
    setSymbol(symbol, name);
    if (onPress) connect(this, &QToolButton::clicked, this, std::move(onPress));
}

void SymbolButton::setSymbol(Symbol symbol, std::string_view name) {
    setIcon(lavena::symbol(symbol, Style::Colour::secondaryText));
    setPlainToolTip(*this, name);
    setAccessibleName(toQString(name));
}

} // namespace lavena
