#include "Lavena/Controls/Switch.h"

#include "Lavena/Controls/Style.h"

#include <QPainter>

namespace lavena {

Switch::Switch(std::function<void(bool)> onChange) {
    setCheckable(true);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setFocusPolicy(Qt::StrongFocus);
    if (onChange) connect(this, &QAbstractButton::clicked, this, std::move(onChange));
}

QSize Switch::sizeHint() const {
    return {Style::layoutUnits(7.5) + 2 * focusMargin, Style::layoutUnits(4.25) + 2 * focusMargin};
}

void Switch::paintEvent(QPaintEvent*) {
    using Style::Colour;
    QPainter painter(this);
    const QRectF track = QRectF(rect()).adjusted(focusMargin, focusMargin, -focusMargin, -focusMargin);
    const double radius = track.height() / 2, opacity = isEnabled() ? 1 : 0.4;
    Style::drawBox(painter, track,
                   isChecked() ? Style::colour(Colour::accent, opacity)
                               : Style::colour(Colour::text, underMouse() && isEnabled() ? 0.2 : 0.14),
                   Qt::transparent, radius);
    constexpr double gap = 2; // between the knob and the edge of the track
    const double side = track.height() - 2 * gap;
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    const bool isRight = isMirrored ? !isChecked() : isChecked();
    const QRectF knob(isRight ? track.right() - side - gap : track.left() + gap, track.top() + gap, side,
                      side);
    Style::drawBox(painter, knob, isEnabled() ? Qt::white : QColor(255, 255, 255, 150), Qt::transparent,
                   side / 2);
    if (hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange))
        Style::drawBox(painter, rect(), Qt::transparent, Style::colour(Colour::accent, 0.5),
                       radius + focusMargin, 2);
}

void Switch::enterEvent(QEnterEvent*) { update(); }
void Switch::leaveEvent(QEvent*) { update(); }

} // namespace lavena
