#include "Lavena/Controls/TextField.h"

#include "Lavena/Controls/Label.h"

#include <QAbstractTextDocumentLayout>
#include <QKeyEvent>
#include <QPainter>
#include <QTextBlock>

#include <algorithm>
#include <cmath>

namespace lavena {

TextField::TextField(std::string_view placeholder, int minimumLines, int maximumLines)
    : placeholder_(plain(placeholder)), minimumLines_(minimumLines), maximumLines_(maximumLines) {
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
        align();
        adjustHeight();
        if (onChange) onChange();
    });
}

std::string TextField::text() const { return toPlainText().toStdString(); }

void TextField::setText(std::string_view text) {
    if (plain(text) == toPlainText()) return;
    const QSignalBlocker quietly(this);
    setPlainText(plain(text));
    align();
    adjustHeight();
}

/// Aligns Arabic and Hebrew to the right.
void TextField::align() {
    QTextOption option = document()->defaultTextOption();
    const auto direction = directionOf(toPlainText());
    if (option.textDirection() == direction) return;
    option.setTextDirection(direction);
    option.setAlignment(direction == Qt::RightToLeft ? Qt::AlignRight : Qt::AlignLeft);
    document()->setDefaultTextOption(option);
}

void TextField::adjustHeight() {
    using Style::step;
    setViewportMargins(step(2), step(1.5), step(2), step(1.5));
    const auto* layout = document()->documentLayout();
    const int lines = int(layout->documentSize().height()); // a plain text's height is in lines, not pixels
    setVerticalScrollBarPolicy(lines < maximumLines_ ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded);
    // In pixels, each line is rounded up on its own. Some scripts need higher lines than the font says, so as
    // long as all lines are visible, their real heights are added up.
    double text =
        std::clamp(lines, minimumLines_, maximumLines_) * std::ceil(QFontMetricsF(font()).lineSpacing());
    if (lines <= maximumLines_) {
        double all = 0;
        for (QTextBlock block = document()->begin(); block.isValid(); block = block.next())
            all += layout->blockBoundingRect(block).height();
        text = std::max(text, all);
    }
    // Without the extra pixel, the text could be scrolled by one pixel.
    const int height = int(std::ceil(text)) + 1 + 2 * step(1.5);
    if (height != this->height() || minimumHeight() != height) setFixedHeight(height);
}

QSize TextField::sizeHint() const { return {Style::step(40), height()}; }
QSize TextField::minimumSizeHint() const { return {Style::step(20), height()}; }

bool TextField::event(QEvent* event) {
    if (event->type() == QEvent::Paint) {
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
