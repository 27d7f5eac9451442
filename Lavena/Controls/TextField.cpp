#include "Lavena/Controls/TextField.h"

#include "Lavena/Controls/Label.h"

#include <QAbstractTextDocumentLayout>
#include <QKeyEvent>
#include <QPainter>
#include <QTextBlock>

#include <algorithm>
#include <cmath>

namespace lavena {

TextField::TextField(std::string_view placeholder, Height height)
    : placeholder_(toQString(placeholder)),
      minimumLines_(height.minimumLines),
      maximumLines_(height.maximumLines) {
    setAccessibleName(placeholder_);
    setFrameShape(NoFrame);
    setTabChangesFocus(true);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    viewport()->setAutoFillBackground(false);
    document()->setDocumentMargin(0);
    document()->clearUndoRedoStacks(); // otherwise, Undo would first change the margin
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    adjustHeight();
    connect(this, &QPlainTextEdit::textChanged, this, [this] {
        alignByLanguage();
        adjustHeight();
        if (onChange) onChange();
    });
}

std::string TextField::text() const { return toPlainText().toStdString(); }

void TextField::setText(std::string_view text) {
    if (toQString(text) == toPlainText()) return;
    const QSignalBlocker quietly(this);
    setPlainText(toQString(text));
    alignByLanguage();
    adjustHeight();
}

/// Aligns Arabic and Hebrew to the right.
void TextField::alignByLanguage() {
    QTextOption option = document()->defaultTextOption();
    const auto direction = directionOf(toPlainText());
    if (option.textDirection() == direction) return;
    option.setTextDirection(direction);
    option.setAlignment(direction == Qt::RightToLeft ? Qt::AlignRight : Qt::AlignLeft);
    document()->setDefaultTextOption(option);
}

void TextField::adjustHeight() {
    using Style::layoutUnits;
    setViewportMargins(layoutUnits(2), layoutUnits(1.5), layoutUnits(2), layoutUnits(1.5));
    const auto* layout = document()->documentLayout();
    const int lines = int(layout->documentSize().height()); // a plain text's height is in lines, not pixels
    setVerticalScrollBarPolicy(lines < maximumLines_ ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded);
    // Qt rounds the height of each line up to whole pixels.
    double textHeight =
        std::clamp(lines, minimumLines_, maximumLines_) * std::ceil(QFontMetricsF(font()).lineSpacing());
    // Some scripts need higher lines than the font says. So if all lines are visible, add up their real
    // heights.
    if (lines <= maximumLines_) {
        double realHeight = 0;
        for (QTextBlock block = document()->begin(); block.isValid(); block = block.next())
            realHeight += layout->blockBoundingRect(block).height();
        textHeight = std::max(textHeight, realHeight);
    }
    // Without the extra pixel, the text could be scrolled by one pixel.
    const int height = int(std::ceil(textHeight)) + 1 + 2 * layoutUnits(1.5);
    if (height != this->height() || minimumHeight() != height) setFixedHeight(height);
}

QSize TextField::sizeHint() const { return {Style::layoutUnits(40), height()}; }
QSize TextField::minimumSizeHint() const { return {Style::layoutUnits(20), height()}; }

bool TextField::event(QEvent* event) {
    if (event->type() == QEvent::Paint) {
        // Draws only the box. The text belongs to the viewport, a widget of its own inside this one.
        using Style::Colour;
        QPainter painter(this);
        Style::drawBox(painter, rect(), Style::colour(Colour::raised, isEnabled() ? 1 : 0.5),
                       Style::colour(hasFocus() ? Colour::accent : Colour::hairline), Style::cornerRadius(),
                       hasFocus() ? 2 : 1);
        return true;
    }
    if (event->type() == QEvent::FontChange) adjustHeight();
    return QPlainTextEdit::event(event);
}

void TextField::keyPressEvent(QKeyEvent* event) {
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (isReturn && onReturn && !(event->modifiers() & ~Qt::KeypadModifier)) return onReturn();
    QPlainTextEdit::keyPressEvent(event);
}

void TextField::focusInEvent(QFocusEvent* event) {
    QPlainTextEdit::focusInEvent(event);
    update();
}

void TextField::focusOutEvent(QFocusEvent* event) {
    QPlainTextEdit::focusOutEvent(event);
    update();
}

void TextField::resizeEvent(QResizeEvent* event) {
    QPlainTextEdit::resizeEvent(event);
    setPlaceholderText(fontMetrics().elidedText(placeholder_, Qt::ElideRight, viewport()->width()));
    adjustHeight();
}

} // namespace lavena
