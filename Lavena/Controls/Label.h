#pragma once

#include "Lavena/Controls/Style.h"
#include "Lavena/Controls/Symbols.h"

#include <QLabel>
#include <QString>

#include <string>
#include <string_view>

namespace lavena {

// Much of what is shown was written or said by strangers. Qt takes "<" for the start of HTML in some places,
// and "&" for the mark of a shortcut key in others. These functions return text that Qt shows unchanged.

/// For the labels in this file, fields, titles and accessible names.
QString plain(std::string_view text);
/// For buttons, menus and tabs.
QString plainForButton(std::string_view text);
/// For tooltips and standard message boxes.
QString plainForToolTip(std::string_view text);
/// Sets a tooltip. Screen readers would read out its markup, so they get the plain text as a description.
void setPlainToolTip(QWidget& widget, std::string_view text);

/// Returns the direction in which the text is read. The first word alone doesn't decide, because it may be a
/// foreign one.
Qt::LayoutDirection directionOf(const QString& text);
/// Prepares a title for insertion into a sentence. A Hebrew title in an English sentence, for example, is
/// then still read from right to left, and doesn't change the order of the other words.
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
    Label* selectable();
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
