#include "Lavena/Controls/Card.h"

#include "Lavena/Controls/Switch.h"

#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QVBoxLayout>

namespace lavena {

Card::Card(QWidget* parent) : QWidget(parent), rows_(new QVBoxLayout(this)) {
    rows_->setContentsMargins(1, 1, 1, 1);
    rows_->setSpacing(1);
}

void Card::addRow(QWidget* row) {
    if (row->layout())
        row->layout()->setContentsMargins(Style::layoutUnits(3), Style::layoutUnits(2), Style::layoutUnits(3),
                                          Style::layoutUnits(2));
    rows_->addWidget(row);
}

void Card::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const double radius = Style::cornerRadius() + 2; // a little rounder than the controls in the card
    Style::drawBox(painter, rect(), Style::colour(Style::Colour::raised),
                   Style::colour(Style::Colour::hairline), radius);
    painter.setRenderHint(QPainter::Antialiasing); // makes all lines equally thick, even at a scale of 150 %
    bool isFirst = true;
    for (int i = 0; i < rows_->count(); ++i) {
        const QWidget* row = rows_->itemAt(i)->widget();
        if (row->isHidden()) continue;
        if (!isFirst)
            painter.fillRect(QRectF(0, row->y() - 1, width(), 1), Style::colour(Style::Colour::hairline));
        isFirst = false;
    }
}

CardRow::CardRow(std::string_view title, std::string_view help, QWidget* control)
    : help_(new Label(help, Style::Colour::secondaryText, Style::TextSize::caption)), control_(control) {
    auto* texts = new QVBoxLayout;
    texts->setSpacing(Style::layoutUnits(0.25));
    texts->addStretch();
    if (!title.empty()) texts->addWidget((new Label(title))->withBuddy(control));
    texts->addWidget(help_);
    texts->addStretch();
    auto* line = new QHBoxLayout(this);
    line->setSpacing(Style::layoutUnits(3));
    line->addLayout(texts, 1);
    if (control) line->addWidget(control, 0, Qt::AlignVCenter);
    if (dynamic_cast<Switch*>(control)) line->addSpacing(-Switch::focusMargin); // aligned with the buttons
    setHelp(help);
}

void CardRow::setHelp(std::string_view help) {
    help_->setText(help);
    help_->setVisible(!help.empty());
}

/// A click anywhere in the row toggles its switch.
void CardRow::mouseReleaseEvent(QMouseEvent* event) {
    auto* toggle = dynamic_cast<Switch*>(control_);
    if (toggle && toggle->isEnabled() && event->button() == Qt::LeftButton && rect().contains(event->pos()))
        toggle->click();
}

} // namespace lavena
