#pragma once

#include "Lavena/Controls/Label.h"

#include <QWidget>

class QVBoxLayout;

namespace lavena {

/// A box with round corners whose rows are divided by hairlines. Hidden rows leave no trace.
class Card : public QWidget {
public:
    explicit Card(QWidget* parent = nullptr);

    /// At the end. Gives the row back.
    template<class Row>
    Row* add(Row* row) {
        addRow(row);
        return row;
    }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void addRow(QWidget* row);

    QVBoxLayout* rows_;
};

/// A row of a card: a title, perhaps a line of help below it, and a control at the other end, which the title
/// names to screen readers. What the control says itself they read, too.
class CardRow : public QWidget {
public:
    explicit CardRow(std::string_view title, std::string_view help = {}, QWidget* control = nullptr);

    void setHelp(std::string_view help); ///< hidden while empty

protected:
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    Label* help_;
    QWidget* control_;
};

} // namespace lavena
