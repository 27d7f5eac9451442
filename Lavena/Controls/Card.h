#pragma once

#include "Lavena/Controls/Label.h"

#include <QWidget>

class QVBoxLayout;

namespace lavena {

/// A box with round corners that holds rows, with thin lines between them. Hidden rows leave no gap.
class Card : public QWidget {
public:
    explicit Card(QWidget* parent = nullptr);

    /// Appends the row and returns it.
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

/// A row of a card. On one side is a title, perhaps with a line of help below it, and on the other side a
/// control. Screen readers read the title as the control's name, and then the control's own text.
class CardRow : public QWidget {
public:
    explicit CardRow(std::string_view title, std::string_view help = {}, QWidget* control = nullptr);

    void setHelp(std::string_view help); ///< an empty text hides the line

protected:
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    Label* help_;
    QWidget* control_;
};

} // namespace lavena
