#include "Lavena/Setup/IconChoice.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/TrayIcon.h"

#include <QPainter>

namespace lavena {

using MenuBarIcon::Badge;
using MenuBarIcon::Indicator;
using Style::Colour;
using Style::layoutUnits;

IconChoice::IconChoice(std::string style, std::string_view title, std::function<void()> onChoice)
    : IconChoice(std::move(style), Badge::none, Indicator::tint, title, std::move(onChoice)) {}

IconChoice::IconChoice(std::string style, Indicator indicator, std::string_view title,
                       std::function<void()> onChoice)
    : IconChoice(std::move(style), Badge::recording, indicator, title, std::move(onChoice)) {}

IconChoice::IconChoice(std::string style, Badge badge, Indicator indicator, std::string_view title,
                       std::function<void()> onChoice)
    : style_(std::move(style)), badge_(badge), indicator_(indicator) {
    setText(escapedForButton(title));
    setAccessibleName(toQString(title));
    setCheckable(true);
    setAutoExclusive(true);
    setFocusPolicy(Qt::StrongFocus);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    // Not `clicked`, which also reports clicks on the button that is already chosen.
    connect(this, &QAbstractButton::toggled, this, [onChoice = std::move(onChoice)](bool isOn) {
        if (isOn) onChoice();
    });
}

void IconChoice::setChosen(bool isChosen) {
    if (isChosen == isChecked()) return;
    const QSignalBlocker quietly(this);
    setChecked(isChosen);
}

QSize IconChoice::sizeHint() const {
    return {std::max(layoutUnits(17.5), minimumSizeHint().width() + layoutUnits(2)), layoutUnits(12)};
}
QSize IconChoice::minimumSizeHint() const {
    const int titleWidth = QFontMetrics(Style::caption()).size(Qt::TextShowMnemonic, text()).width();
    return {std::max(layoutUnits(8), titleWidth + layoutUnits(1)), layoutUnits(12)};
}

void IconChoice::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const bool hasFocus = this->hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange);
    Style::drawBox(painter, rect(),
                   isChecked()    ? Style::colour(Colour::accent, 0.15)
                   : underMouse() ? Style::colour(Colour::text, 0.05)
                                  : QColor(Qt::transparent),
                   Style::colour(isChecked() || hasFocus ? Colour::accent : Colour::hairline),
                   Style::cornerRadius(), isChecked() || hasFocus ? 2 : 1);
    if (isChecked() && hasFocus)
        Style::drawBox(painter, rect().adjusted(4, 4, -4, -4), Qt::transparent, Style::colour(Colour::accent),
                       Style::cornerRadius() - 3);
    const int side = layoutUnits(5.5), line = QFontMetrics(Style::caption()).height();
    const int top = (height() - side - layoutUnits(0.75) - line) / 2;
    MenuBarIcon::draw(painter, QRectF((width() - side) / 2.0, top, side, side), style_, badge_, indicator_);
    painter.setFont(Style::caption());
    painter.setPen(Style::colour(isChecked() ? Colour::text : Colour::secondaryText));
    painter.drawText(QRect(0, top + side + layoutUnits(0.75), width(), line),
                     Qt::AlignCenter | Qt::TextShowMnemonic, text());
}

void IconChoice::enterEvent(QEnterEvent*) { update(); }
void IconChoice::leaveEvent(QEvent*) { update(); }

} // namespace lavena
