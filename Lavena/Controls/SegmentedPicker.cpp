#include "Lavena/Controls/SegmentedPicker.h"

#include "Lavena/Controls/Label.h"

#include <QAbstractButton>
#include <QHBoxLayout>
#include <QPainter>

namespace lavena {

namespace {

class Segment : public QAbstractButton {
public:
    explicit Segment(std::string_view title) {
        setText(escapedForButton(title));
        setCheckable(true);
        setAutoExclusive(true);
        setFocusPolicy(Qt::StrongFocus);
    }

    QSize sizeHint() const override {
        return fontMetrics().size(Qt::TextShowMnemonic, text()) +
               QSize(Style::layoutUnits(5), Style::layoutUnits(2));
    }
    QSize minimumSizeHint() const override { return sizeHint() - QSize(Style::layoutUnits(3.5), 0); }

protected:
    void paintEvent(QPaintEvent*) override {
        using Style::Colour;
        QPainter painter(this);
        const double radius = Style::cornerRadius() - 2;
        if (isChecked()) {
            // The chosen button has a faint shadow below it.
            Style::drawBox(painter, QRectF(rect()).translated(0, 1), QColor(0, 0, 0, 24), Qt::transparent,
                           radius);
            Style::drawBox(painter, QRectF(rect()).adjusted(0, 0, 0, -1),
                           Style::isDark() ? Style::colour(Colour::text, 0.2) : Style::colour(Colour::raised),
                           Qt::transparent, radius);
        } else if (underMouse()) {
            Style::drawBox(painter, rect(), Style::colour(Colour::text, 0.05), Qt::transparent, radius);
        }
        if (hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange))
            Style::drawBox(painter, rect(), Qt::transparent, Style::colour(Colour::accent), radius, 2);
        painter.setPen(Style::colour(Colour::text));
        painter.drawText(rect(), Qt::AlignCenter | Qt::TextShowMnemonic, text());
    }
    void enterEvent(QEnterEvent*) override { update(); }
    void leaveEvent(QEvent*) override { update(); }
};

} // namespace

SegmentedPicker::SegmentedPicker(const std::vector<std::string>& titles,
                                 std::function<void(std::size_t)> onChoice) {
    auto* line = new QHBoxLayout(this);
    line->setContentsMargins(3, 3, 3, 3);
    line->setSpacing(0);
    for (std::size_t i = 0; i < titles.size(); ++i) {
        auto* segment = segments_.emplace_back(new Segment(titles[i]));
        line->addWidget(segment, 1);
        // Not `clicked`, which also reports clicks on the button that is already chosen.
        connect(segment, &QAbstractButton::toggled, this, [i, onChoice](bool isOn) {
            if (isOn) onChoice(i);
        });
    }
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void SegmentedPicker::choose(std::size_t index) {
    QAbstractButton* segment = segments_.at(index);
    const QSignalBlocker withoutOnChoice(segment);
    segment->setChecked(true);
}

void SegmentedPicker::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    Style::drawBox(painter, rect(), Style::colour(Style::Colour::text, 0.1), Qt::transparent,
                   Style::cornerRadius() + 1);
}

} // namespace lavena
