#include "Lavena/Setup/StatusLabel.h"

#include "Lavena/Texts/L.h"

#include <QHBoxLayout>
#include <QVBoxLayout>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

StatusLabel::StatusLabel()
    : symbol_(new SymbolLabel(Symbol::circle, Colour::secondaryText)),
      spinner_(new Spinner),
      text_(new Label) {
    auto* line = new QHBoxLayout(this);
    line->setContentsMargins({});
    line->setSpacing(layoutUnits(2));
    line->addWidget(symbol_, 0, Qt::AlignTop);
    line->addWidget(spinner_, 0, Qt::AlignTop);
    line->addWidget(text_, 1);
    spinner_->setMinimumHeight(symbol_->sizeHint().height()); // both align with the first line
    spinner_->hide();
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
}

void StatusLabel::set(Symbol symbol, Colour colour, std::string_view text) {
    symbol_->setSymbol(symbol, colour);
    symbol_->show();
    spinner_->hide();
    text_->setText(text);
}

void StatusLabel::setWaiting(std::string_view text) {
    symbol_->hide();
    spinner_->show();
    text_->setText(text);
}

StatusLabel* StatusLabel::withSelectableText() {
    text_->withSelectableText();
    return this;
}

ModelStatusView::ModelStatusView()
    : state_(new StatusLabel),
      message_((new Label({}, Colour::secondaryText, Style::TextSize::caption))->withSelectableText()),
      progress_(new QProgressBar) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(layoutUnits(0.5));
    column->addWidget(state_);
    column->addWidget(progress_);
    column->addWidget(message_);
    message_->setContentsMargins(Style::symbolSize() + layoutUnits(2), 0, 0, 0);
    progress_->setRange(0, 1000); // small steps, so that the bar moves smoothly
    progress_->setTextVisible(false);
    progress_->setMaximumWidth(layoutUnits(54));
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    progress_->setAccessibleName(toQString(L::speechModel()));
}

void ModelStatusView::set(const ModelStatus& status) {
    using Case = ModelStatus::Case;
    progress_->setVisible(status.kind == Case::downloading);
    progress_->setValue(int(status.fraction * progress_->maximum()));
    message_->setVisible(status.kind == Case::failed && !status.message.empty());
    message_->setText(status.message);
    switch (status.kind) {
    case Case::downloading:
        return state_->set(Symbol::arrowDownCircle, Colour::running, L::modelDownloading(status.fraction));
    case Case::failed:
        return state_->set(Symbol::xmarkOctagonFilled, Colour::red, L::modelFailed());
    case Case::missing:
        return state_->set(Symbol::arrowDownCircle, Colour::secondaryText, L::modelMissing());
    case Case::downloaded:
        return state_->set(Symbol::checkmarkCircle, Colour::secondaryText, L::modelDownloaded());
    case Case::loading:
        return state_->setWaiting(L::modelLoading());
    case Case::ready:
        return state_->set(Symbol::checkmarkCircleFilled, Colour::done, L::modelReady());
    }
}

std::string ModelStatusView::action(const ModelStatus& status) {
    switch (status.kind) {
    case ModelStatus::Case::failed:
        return L::retry();
    case ModelStatus::Case::missing:
        return L::downloadAndPrepare();
    case ModelStatus::Case::downloaded:
        return L::prepareModel();
    case ModelStatus::Case::downloading:
    case ModelStatus::Case::loading:
    case ModelStatus::Case::ready:
        break;
    }
    return "";
}

} // namespace lavena
