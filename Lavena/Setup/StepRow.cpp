#include "Lavena/Setup/StepRow.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Texts/L.h"

#include <QHBoxLayout>

namespace lavena {

using Style::Colour;
using Style::step;

namespace {

struct Look {
    Symbol symbol;
    Colour colour;
    Text text;
};

Look look(StepRow::State state) {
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
    return {Symbol::xmarkOctagonFilled, Colour::recording, L::stepFailed};
}

} // namespace

StepRow::StepRow(std::string_view title, std::function<void()> onAction)
    : symbol_(new SymbolLabel(Symbol::circle, Colour::secondaryText)),
      state_(new Label({}, Colour::secondaryText, Style::TextSize::caption)),
      action_(makeButton({}, std::move(onAction))) {
    auto* line = new QHBoxLayout(this);
    line->setSpacing(step(2));
    line->addWidget(symbol_);
    line->addWidget((new Label(title))->withBuddy(action_), 1);
    state_->setWordWrap(false);
    line->addWidget(state_);
    line->addWidget(action_);
    line->addStrut(action_->sizeHint().height()); // keeps the row's height when the button is hidden
    setAccessibleName(plain(title));
}

void StepRow::set(State state, std::string_view action) {
    const Look now = look(state);
    const bool canAct = !action.empty() && state != State::done;
    symbol_->setSymbol(now.symbol, now.colour);
    state_->setText(now.text());
    state_->setVisible(!canAct);
    action_->setText(plainForButton(action));
    action_->setVisible(canAct);
    setAccessibleDescription(plain(now.text()));
}

} // namespace lavena
