#include "Lavena/Controls/Spinner.h"

#include "Lavena/Controls/Style.h"

#include <QPainter>

#include <chrono>

namespace lavena {

Spinner::Spinner(QWidget* parent) : QWidget(parent) { setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed); }

QSize Spinner::sizeHint() const { return {Style::symbolSize(), Style::symbolSize()}; }

void Spinner::draw(QPainter& painter, const QRectF& box) {
    constexpr int spokes = 8;
    // It turns by one spoke every 100 ms. That is a little slower than it is repainted, so that no position
    // is skipped.
    const auto turnedSpokes =
        std::chrono::steady_clock::now().time_since_epoch() / std::chrono::milliseconds(interval + 20);
    const double unit = std::min(box.width(), box.height()) / 16;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(box.center());
    for (int i = 0; i < spokes; ++i) {
        const int age = int((turnedSpokes - i) % spokes); // the strongest spoke has age 0
        painter.setPen(QPen(Style::colour(Style::Colour::text, 0.75 - 0.08 * age), 1.6 * unit, Qt::SolidLine,
                            Qt::RoundCap));
        painter.save();
        painter.rotate(i * 360.0 / spokes);
        painter.drawLine(QPointF(0, -3.6 * unit), QPointF(0, -6.2 * unit));
        painter.restore();
    }
    painter.restore();
}

void Spinner::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw(painter, rect());
}

void Spinner::showEvent(QShowEvent*) { timer_.start(interval, this); }
void Spinner::hideEvent(QHideEvent*) { timer_.stop(); }
void Spinner::timerEvent(QTimerEvent*) { update(); }

} // namespace lavena
