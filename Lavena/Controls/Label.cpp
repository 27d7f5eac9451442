#include "Lavena/Controls/Label.h"

#include <QEvent>
#include <QHelpEvent>
#include <QPainter>
#include <QStyle>
#include <QToolTip>

namespace lavena {

QString toQString(std::string_view text) { return QString::fromUtf8(text.data(), qsizetype(text.size())); }
QString escapedForButton(std::string_view text) { return toQString(text).replace('&', "&&"); }
QString toHtml(std::string_view text) {
    if (text.empty()) return {};
    const QString shown = toQString(text);
    return (directionOf(shown) == Qt::RightToLeft ? "<qt dir='rtl'>" : "<qt>") + shown.toHtmlEscaped() +
           "</qt>";
}

void setPlainToolTip(QWidget& widget, std::string_view text) {
    widget.setToolTip(toHtml(text));
    widget.setAccessibleDescription(toQString(text));
}

std::string isolated(std::string_view title) {
    const bool isRightToLeft = directionOf(toQString(title)) == Qt::RightToLeft;
    // Unicode's invisible characters RIGHT-TO-LEFT ISOLATE and POP DIRECTIONAL ISOLATE
    return isRightToLeft ? "\u2067" + std::string(title) + "\u2069" : std::string(title);
}

Qt::LayoutDirection directionOf(const QString& text) {
    const QString beginning = text.left(1000); // enough to tell, even if somebody pastes a book
    int rightToLeftWords = 0, leftToRightWords = 0;
    bool isCounted = false;  // whether the current word was already counted
    bool isIsolated = false; // whether it belongs to a title from isolated(), whose words don't count
    for (const char32_t letter : beginning.toStdU32String()) {
        const QChar::Direction direction = QChar::direction(letter);
        const bool isRightToLeft = direction == QChar::DirR || direction == QChar::DirAL;
        if (direction == QChar::DirRLI || direction == QChar::DirPDI) isIsolated = direction == QChar::DirRLI;
        if (isIsolated) continue;
        if (QChar::isSpace(letter)) {
            isCounted = false;
        } else if (!isCounted && (isRightToLeft || direction == QChar::DirL)) {
            ++(isRightToLeft ? rightToLeftWords : leftToRightWords);
            isCounted = true;
        }
    }
    // A text that begins in a right-to-left script usually stays in it, even if many foreign names and terms
    // follow. So its right-to-left words count three times.
    const int weight = beginning.isRightToLeft() ? 3 : 1;
    return rightToLeftWords > 0 && rightToLeftWords * weight >= leftToRightWords ? Qt::RightToLeft
                                                                                 : Qt::LeftToRight;
}

int lineFlags(const QString& line) {
    const int order =
        directionOf(line) == Qt::RightToLeft ? Qt::TextForceRightToLeft : Qt::TextForceLeftToRight;
    // Without AlignAbsolute, Qt would align Hebrew to the right, unlike the lines above and below it.
    return order | int(Qt::AlignLeft | Qt::AlignAbsolute | Qt::AlignVCenter) | Qt::TextSingleLine;
}

Label::Label(std::string_view text, Style::Colour colour, Style::TextSize size, QFont::Weight weight)
    : colour_(colour), size_(size), weight_(weight) {
    setTextFormat(Qt::PlainText);
    setWordWrap(true);
    setForegroundRole(QPalette::WindowText); // the same colour on any background
    setText(text);
    applyStyle();
}

void Label::setText(std::string_view text) {
    // If the label belongs to a control, Qt takes "&" for the mark of a shortcut key.
    const QString escaped = buddy() ? escapedForButton(text) : toQString(text);
    if (escaped != this->text()) QLabel::setText(escaped);
}

void Label::setColour(Style::Colour colour) {
    colour_ = colour;
    applyStyle();
}

Label* Label::withSelectableText() {
    setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    return this;
}

Label* Label::withBuddy(QWidget* control) {
    const std::string text = this->text().toStdString();
    setBuddy(control);
    setText(text); // again, because "&" must be escaped now
    return this;
}

void Label::applyStyle() {
    const QFont font = Style::font(size_, weight_);
    if (font != this->font()) setFont(font);
    const QColor colour = Style::colour(colour_);
    QPalette palette = this->palette();
    if (colour == palette.color(QPalette::Active, QPalette::WindowText)) return;
    palette.setColor(QPalette::WindowText, colour);
    palette.setColor(QPalette::Disabled, QPalette::WindowText, Style::colour(colour_, 0.4));
    setPalette(palette);
}

void Label::changeEvent(QEvent* event) {
    QLabel::changeEvent(event);
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::FontChange) applyStyle();
}

LineLabel::LineLabel(std::string_view text, Style::Colour colour, Style::TextSize size, QFont::Weight weight)
    : Label(text, colour, size, weight) {
    setWordWrap(false);
}

QSize LineLabel::sizeHint() const {
    const QMargins margins = contentsMargins();
    const int textWidth = fontMetrics().horizontalAdvance(text()) + 1; // Qt may have rounded it down
    return {textWidth + margins.left() + margins.right(),
            fontMetrics().height() + margins.top() + margins.bottom()};
}

QSize LineLabel::minimumSizeHint() const {
    return {std::min(sizeHint().width(), fontMetrics().averageCharWidth() * 8), sizeHint().height()};
}

void LineLabel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const QRect box = contentsRect();
    // Line breaks become blanks, because only the first line would be visible.
    const QString line = text().simplified();
    style()->drawItemText(&painter, box, lineFlags(line), palette(), isEnabled(),
                          fontMetrics().elidedText(line, Qt::ElideMiddle, box.width()), QPalette::WindowText);
}

bool LineLabel::event(QEvent* event) {
    if (event->type() != QEvent::ToolTip || sizeHint().width() <= width()) return Label::event(event);
    QToolTip::showText(static_cast<QHelpEvent*>(event)->globalPos(), toHtml(text().toStdString()), this);
    return true;
}

SymbolLabel::SymbolLabel(Symbol symbol, Style::Colour colour) : symbol_(symbol), colour_(colour) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void SymbolLabel::setSymbol(Symbol symbol, Style::Colour colour) {
    symbol_ = symbol;
    colour_ = colour;
    update();
}

/// At least as high as a line of text. So the symbol aligns with the first of several lines beside it.
QSize SymbolLabel::sizeHint() const {
    return {Style::symbolSize(), std::max(Style::symbolSize(), QFontMetrics(Style::body()).height())};
}

void SymbolLabel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    drawSymbol(painter, rect(), symbol_, Style::colour(colour_));
}

} // namespace lavena
