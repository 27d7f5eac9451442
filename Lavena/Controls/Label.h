#pragma once

#include "Lavena/Controls/Style.h"
#include "Lavena/Controls/Symbols.h"

#include <QLabel>
#include <QString>

#include <string>
#include <string_view>

namespace lavena {

// Much of what is shown was written or said by strangers. These functions make Qt show such a text unchanged,
// even if it contains "<" or "&".

/// Converts a text for labels, fields, titles and accessible names.
QString toQString(std::string_view text);
/// Converts a text for buttons, menus and tabs, where Qt would take "&" for the mark of a shortcut key.
QString escapedForButton(std::string_view text);
/// Converts a text for tooltips and standard message boxes, where Qt would take "<" for the start of HTML.
QString toHtml(std::string_view text);
/// Sets a tooltip that shows exactly this text. Screen readers get the text as a description, because they
/// would read out the tags that toHtml() adds.
void setPlainToolTip(QWidget& widget, std::string_view text);

/// Returns the direction in which the text is read. The first word alone doesn't decide, because it may be a
/// foreign one.
Qt::LayoutDirection directionOf(const QString& text);
/// Prepares a title for insertion into a sentence in another script, by isolating its reading direction: a
/// Hebrew title in an English sentence is still read from right to left, and doesn't change the order of the
/// other words.
std::string isolated(std::string_view title);
/// Returns the flags for painting one line, left-aligned and in its own reading direction.
int lineFlags(const QString& line);

/// A label with plain text, on as many lines as it needs. Follows the desktop's font and colours.
class Label : public QLabel {
public:
    explicit Label(std::string_view text = {}, Style::Colour colour = Style::Colour::text,
                   Style::TextSize size = Style::TextSize::body, QFont::Weight weight = QFont::Normal);

    void setText(std::string_view text);
    void setColour(Style::Colour colour);
    /// Lets the user select and copy the text, also with the keyboard. Returns this label.
    Label* withSelectableText();
    /// Makes this the label of a control: screen readers read it out with the control. Returns this label.
    Label* withBuddy(QWidget* control);

protected:
    void changeEvent(QEvent* event) override;

private:
    void applyStyle();

    Style::Colour colour_;
    const Style::TextSize size_;
    const QFont::Weight weight_;
};

/// A label with one line. If the text is too long, it is shortened in the middle, and a tooltip shows all of
/// it.
class LineLabel : public Label {
public:
    explicit LineLabel(std::string_view text = {}, Style::Colour colour = Style::Colour::text,
                       Style::TextSize size = Style::TextSize::body, QFont::Weight weight = QFont::Normal);

    QSize minimumSizeHint() const override;
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;
    bool event(QEvent* event) override;
};

/// A symbol. Screen readers skip it, because a text beside it says the same.
class SymbolLabel : public QWidget {
public:
    SymbolLabel(Symbol symbol, Style::Colour colour);

    void setSymbol(Symbol symbol, Style::Colour colour);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Symbol symbol_;
    Style::Colour colour_;
};

} // namespace lavena
