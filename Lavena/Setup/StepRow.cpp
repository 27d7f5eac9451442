#include "Lavena/Setup/StepRow.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Texts/L.h"

#include <QHBoxLayout>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

namespace {

struct Look {
    Symbol symbol;
    Colour colour;
    Text text;
};

Look lookOf(StepRow::State state) {
    switch (state) {
    case StepRow::State::done:
        return {Symbol::checkmarkCircleFilled, Colour::done, L::stepDone};
    case StepRow::State::todo:
        return {Symbol::circle, Colour::warning, L::stepToDo};
    case StepRow::State::inProgress:
        return {Symbol::clock, Colour::running, L::stepInProgress};
    case StepRow::State::optional:
        return {Symbol::circleDashed, Colour::secondaryText, L::stepOptional};
    case StepRow::State::failed:
        break;
    }
    return {Symbol::xmarkOctagonFilled, Colour::red, L::stepFailed};
}

} // namespace

StepRow::StepRow(std::string_view title, std::function<void()> onAction)
    : symbol_(new SymbolLabel(Symbol::circle, Colour::secondaryText)),
      stateLabel_(new Label({}, Colour::secondaryText, Style::TextSize::caption)),
      action_(makeButton({}, std::move(onAction))) {
    auto* line = new QHBoxLayout(this);
    line->setSpacing(layoutUnits(2));
    line->addWidget(symbol_);
    line->addWidget((new Label(title))->withBuddy(action_), 1);
    stateLabel_->setWordWrap(false);
    line->addWidget(stateLabel_);
    line->addWidget(action_);
    line->addStrut(action_->sizeHint().height()); // keeps the row's height when the button is hidden
    setAccessibleName(toQString(title));
}

void StepRow::set(State state, std::string_view action) {
    const Look look = lookOf(state);
    const bool canAct = !action.empty() && state != State::done;
    symbol_->setSymbol(look.symbol, look.colour);
    stateLabel_->setText(look.text());
    stateLabel_->setVisible(!canAct);
    action_->setText(escapedForButton(action));
    action_->setVisible(canAct);
    setAccessibleDescription(toQString(look.text()));
}

} // namespace lavena
