#pragma once

#include "Lavena/Controls/Style.h"
#include "Lavena/Controls/Symbols.h"

#include <QLabel>
#include <QString>

#include <string>
#include <string_view>

namespace lavena {

// Much of what is shown was written or said by strangers. Qt takes "<" for the start of HTML in some places,
// and "&" for the mark of a key in others.
// These give it text that it shows as it stands.

/// For labels of this file, fields, titles and accessible names.
QString plain(std::string_view text);
/// For buttons, menus and tabs.
QString plainForButton(std::string_view text);
/// For tooltips and standard message boxes.
QString plainForToolTip(std::string_view text);
/// Screen readers take a tooltip for the widget's description, marks and all: this gives them the text.
void setPlainToolTip(QWidget& widget, std::string_view text);

/// Where the text is read from: most of its words decide, for the first may be a foreign one.
Qt::LayoutDirection directionOf(const QString& text);
/// For a title within a sentence of ours: each keeps its own order.
std::string isolated(std::string_view title);
/// For painting one line at the left, its words in their own order.
int lineFlags(const QString& line);

/// Text as it stands, on as many lines as it needs. Follows the desktop's font and colours.
class Label : public QLabel {
public:
    explicit Label(std::string_view text = {}, Style::Colour colour = Style::Colour::text,
                   Style::TextSize size = Style::TextSize::body, QFont::Weight weight = QFont::Normal);

    void setText(std::string_view text);
    void setColour(Style::Colour colour);
    /// The user can mark and copy it, by keyboard too.
    Label* selectable();
    /// It stands beside this control, and says to screen readers what that is for.
    Label* naming(QWidget* control);

protected:
    void changeEvent(QEvent* event) override;

private:
    void takeLook();

    Style::Colour colour_;
    const Style::TextSize size_;
    const QFont::Weight weight_;
};

/// One line, shortened in the middle where there is no room; then the whole text is its tooltip.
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

/// A symbol beside a text that says the same: screen readers pass it over.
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
