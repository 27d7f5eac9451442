#pragma once

#include "Lavena/Controls/Style.h"
#include "Lavena/Controls/Symbols.h"

#include <QLabel>
#include <QString>

#include <string>
#include <string_view>

namespace lavena {

// Much of what is shown was written or said by strangers. Qt takes "<" for the start of HTML in some places,
// and "&" for the mark of a shortcut key in others. These functions return text that it shows unchanged.

/// For labels of this file, fields, titles and accessible names.
QString plain(std::string_view text);
/// For buttons, menus and tabs.
QString plainForButton(std::string_view text);
/// For tooltips and standard message boxes.
QString plainForToolTip(std::string_view text);
/// Sets a tooltip. Screen readers would read out its markup, so they get the plain text as a description.
void setPlainToolTip(QWidget& widget, std::string_view text);

/// Returns the reading direction of most of the words, because the first may be a foreign one.
Qt::LayoutDirection directionOf(const QString& text);
/// Prepares a title for a sentence of the interface, so that each keeps its own reading direction.
std::string isolated(std::string_view title);
/// Returns the flags for painting one line, left-aligned and in its own reading direction.
int lineFlags(const QString& line);

/// Plain text on as many lines as it needs. Follows the desktop's font and colours.
class Label : public QLabel {
public:
    explicit Label(std::string_view text = {}, Style::Colour colour = Style::Colour::text,
                   Style::TextSize size = Style::TextSize::body, QFont::Weight weight = QFont::Normal);

    void setText(std::string_view text);
    void setColour(Style::Colour colour);
    /// Lets the user select and copy the text, also with the keyboard.
    Label* selectable();
    /// Makes this the label of a control, which screen readers read out with it.
    Label* withBuddy(QWidget* control);

protected:
    void changeEvent(QEvent* event) override;

private:
    void applyStyle();

    Style::Colour colour_;
    const Style::TextSize size_;
    const QFont::Weight weight_;
};

/// One line. If there is no room, it is shortened in the middle and its tooltip has the whole text.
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

/// A symbol beside a text that says the same, so screen readers skip it.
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
