#include "Lavena/Setup/Disclosure.h"

#include "Lavena/Controls/Label.h"

#include <QAbstractButton>
#include <QPainter>
#include <QVBoxLayout>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

namespace {

class Title : public QAbstractButton {
public:
    explicit Title(std::string_view text) {
        setText(escapedForButton(text));
        setCheckable(true);
        setFocusPolicy(Qt::StrongFocus);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    }

    QSize sizeHint() const override {
        const QSize text = fontMetrics().size(Qt::TextShowMnemonic, this->text());
        return {Style::symbolSize() + layoutUnits(2) + text.width(),
                std::max(text.height(), Style::symbolSize())};
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        const bool isLeft = layoutDirection() == Qt::LeftToRight;
        const int symbol = Style::symbolSize(), indent = symbol + layoutUnits(2);
        drawSymbol(painter, QRect(isLeft ? 0 : width() - symbol, 0, symbol, height()),
                   isChecked() ? Symbol::chevronDown : Symbol::chevronRight,
                   Style::colour(Colour::secondaryText));
        painter.setPen(Style::colour(Colour::text));
        painter.drawText(
            rect().adjusted(isLeft ? indent : 0, 0, isLeft ? 0 : -indent, 0),
            int(Qt::AlignVCenter | Qt::TextShowMnemonic) | int(isLeft ? Qt::AlignLeft : Qt::AlignRight),
            fontMetrics().elidedText(text(), Qt::ElideRight, width() - indent, Qt::TextShowMnemonic));
        constexpr double radius = 4, lineWidth = 2;
        if (hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange))
            Style::drawBox(painter, rect(), Qt::transparent, Style::colour(Colour::accent), radius,
                           lineWidth);
    }
};

} // namespace

Disclosure::Disclosure(std::string_view title) : content_(new QWidget), rows_(new QVBoxLayout(content_)) {
    auto* column = new QVBoxLayout(this);
    column->setSpacing(layoutUnits(2));
    auto* button = new Title(title);
    column->addWidget(button);
    column->addWidget(content_);
    rows_->setContentsMargins(Style::symbolSize() + layoutUnits(2), 0, 0, 0);
    rows_->setSpacing(layoutUnits(2));
    content_->hide();
    connect(button, &QAbstractButton::toggled, content_, &QWidget::setVisible);
}

void Disclosure::add(QWidget* widget) {
    if (widget->layout()) widget->layout()->setContentsMargins({});
    rows_->addWidget(widget);
}

} // namespace lavena
