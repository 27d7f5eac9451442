#include "Lavena/Setup/Fields.h"

#include "Lavena/Controls/Label.h"

#include <QFontDatabase>
#include <QStyle>
#include <QStyleOptionButton>
#include <QTimer>
#include <QWheelEvent>

#include <algorithm>

namespace lavena {

using Style::layoutUnits;

Choice::Choice(const std::vector<std::string>& values,
               const std::function<std::string(const std::string&)>& textFor,
               std::function<void(const std::string&)> onChoice) {
    for (const std::string& value : values) addItem(toQString(textFor(value)), toQString(value));
    connect(this, &QComboBox::activated, this,
            [this, onChoice = std::move(onChoice)] { onChoice(currentData().toString().toStdString()); });
}

void Choice::choose(std::string_view value) { setCurrentIndex(findData(toQString(value))); }
/// In a small window, the end of a long name may be cut off. The list that opens shows all of it.
QSize Choice::minimumSizeHint() const {
    const QSize size = sizeHint();
    return {std::min(size.width(), layoutUnits(50)), size.height()};
}
void Choice::wheelEvent(QWheelEvent* event) { event->ignore(); } // it scrolls the pane instead

TimeField::TimeField(std::string_view name, std::function<void(int)> onChange) {
    setLocale(QLocale::c()); // in some languages, Qt shows digits that it can't read back itself
    setDisplayFormat("HH:mm");
    setWrapping(true);
    setAccessibleName(toQString(name));
    connect(this, &QTimeEdit::timeChanged, this,
            [onChange = std::move(onChange)](QTime time) { onChange(time.hour() * 60 + time.minute()); });
}

void TimeField::setMinutes(std::int64_t minutes) {
    // The settings file may contain any number.
    const int validMinutes = int(std::clamp<std::int64_t>(minutes, 0, 24 * 60 - 1));
    const QTime newTime(validMinutes / 60, validMinutes % 60);
    if (time() == newTime) return; // don't disturb a user who is typing
    const QSignalBlocker quietly(this);
    setTime(newTime);
}
void TimeField::wheelEvent(QWheelEvent* event) { event->ignore(); } // it scrolls the pane instead

LineCheckBox::LineCheckBox(std::string_view name, std::function<void(bool)> onChange)
    : name_(toQString(name).simplified()) {
    setAccessibleName(toQString(name));
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    connect(this, &QCheckBox::clicked, this, std::move(onChange));
}

QSize LineCheckBox::sizeHint() const {
    const int indicatorWidth = style()->pixelMetric(QStyle::PM_IndicatorWidth) + layoutUnits(2);
    return {indicatorWidth + fontMetrics().horizontalAdvance(name_), QCheckBox::sizeHint().height()};
}
QSize LineCheckBox::minimumSizeHint() const {
    return {std::min(sizeHint().width(), layoutUnits(20)), sizeHint().height()};
}

void LineCheckBox::resizeEvent(QResizeEvent*) {
    QStyleOptionButton option;
    initStyleOption(&option);
    const int room = style()->subElementRect(QStyle::SE_CheckBoxContents, &option, this).width();
    const QString text = fontMetrics().elidedText(name_, Qt::ElideMiddle, room);
    setText(escapedForButton(text.toStdString()));
    if (text != name_ && toolTip().isEmpty()) setPlainToolTip(*this, name_.toStdString());
}

PathField::PathField(std::string_view name) {
    QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    font.setPointSizeF(Style::caption().pointSizeF());
    setFont(font);
    setAccessibleName(toQString(name));
    setReadOnly(true);
    setFrame(false);
    QPalette palette = this->palette();
    palette.setColor(QPalette::Base, Qt::transparent);
    setPalette(palette);
}

void PathField::setPath(std::string_view path) {
    if (toQString(path) == path_) return;
    path_ = toQString(path);
    setPlainToolTip(*this, path);
    updateText();
}

/// Shows the whole path while the field has the focus, otherwise as much as fits.
void PathField::updateText() {
    setText(hasFocus() ? path_ : fontMetrics().elidedText(path_, Qt::ElideMiddle, width() - layoutUnits(1)));
    if (!hasFocus()) setCursorPosition(0);
}

void PathField::focusInEvent(QFocusEvent* event) {
    QLineEdit::focusInEvent(event);
    updateText();
    // Select the text only after the click, which would clear the selection.
    QTimer::singleShot(0, this, &QLineEdit::selectAll);
}
void PathField::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    if (event->reason() != Qt::PopupFocusReason) updateText(); // "Copy" in its menu needs the selection
}
void PathField::resizeEvent(QResizeEvent* event) {
    QLineEdit::resizeEvent(event);
    if (!hasFocus()) updateText();
}

} // namespace lavena
