#include "Lavena/Controls/Accessibility.h"

#include "Lavena/Controls/TextColumn.h"

#include <QAbstractButton>
#include <QAccessibleWidget>

#include <algorithm>
#include <map>
#include <mutex>

namespace lavena {

namespace {

/// A text row of a TextColumn, as an item of a list.
class AccessibleRow : public QAccessibleInterface {
public:
    AccessibleRow(TextColumn& column, std::size_t index) : column_(column), index_(index) {}

    bool isValid() const override { return index_ < column_.count(); }
    QObject* object() const override { return nullptr; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(&column_); }
    QAccessibleInterface* child(int) const override { return nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    QAccessible::Role role() const override { return QAccessible::ListItem; }
    void setText(QAccessible::Text, const QString&) override {}
    QString text(QAccessible::Text text) const override {
        return text == QAccessible::Name && isValid() ? column_.screenReaderText(index_) : QString();
    }
    QRect rect() const override {
        if (!isVisible()) return {};
        const QRect box = column_.boxOf(index_);
        return {column_.viewport()->mapToGlobal(box.topLeft()), box.size()};
    }
    QAccessible::State state() const override {
        QAccessible::State state;
        state.readOnly = true;
        state.offscreen = !isVisible();
        return state;
    }

private:
    bool isVisible() const { return index_ >= column_.firstVisible() && index_ < column_.visibleEnd(); }

    TextColumn& column_;
    const std::size_t index_;
};

/// A TextColumn as a list.
class AccessibleColumn : public QAccessibleWidget {
public:
    explicit AccessibleColumn(TextColumn& column)
        : QAccessibleWidget(&column, QAccessible::List), column_(column) {}
    ~AccessibleColumn() override {
        for (const auto& [index, id] : rows_) QAccessible::deleteAccessibleInterface(id);
    }

    int childCount() const override { return int(column_.count()); }
    QAccessibleInterface* child(int index) const override {
        if (index < 0 || index >= childCount()) return nullptr;
        if (QWidget* rowWidget = column_.widgetOrNull(std::size_t(index)))
            return QAccessible::queryAccessibleInterface(rowWidget);
        const auto [row, isNew] = rows_.try_emplace(index, 0);
        if (isNew)
            row->second =
                QAccessible::registerAccessibleInterface(new AccessibleRow(column_, std::size_t(index)));
        return QAccessible::accessibleInterface(row->second);
    }
    /// Knows only text rows. Qt takes the viewport, not this list, for the parent of a row's widget.
    int indexOfChild(const QAccessibleInterface* child) const override {
        for (const auto& [index, id] : rows_)
            if (QAccessible::accessibleInterface(id) == child) return index;
        return -1;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        for (std::size_t i = column_.firstVisible(); i < column_.visibleEnd(); ++i)
            if (column_.boxOf(i).contains(column_.viewport()->mapFromGlobal(QPoint(x, y))))
                return child(int(i));
        return nullptr;
    }

private:
    TextColumn& column_;
    mutable std::map<int, QAccessible::Id> rows_; ///< Qt's ids of the text rows, by index, once they are used
};

/// Returns whether the widget is a group of buttons of which only one can be chosen.
bool hasExclusiveButtons(const QWidget& widget) {
    const auto* first = widget.findChild<QAbstractButton*>(QString(), Qt::FindDirectChildrenOnly);
    return first && first->autoExclusive();
}

} // namespace

void installAccessibility() {
    static std::once_flag isInstalled;
    std::call_once(isInstalled, [] {
        QAccessible::installFactory([](const QString&, QObject* object) -> QAccessibleInterface* {
            if (auto* column = dynamic_cast<TextColumn*>(object)) return new AccessibleColumn(*column);
            // Screen readers read out the name of a group, which says what the user chooses there. They don't
            // read out that of a plain widget.
            auto* widget = qobject_cast<QWidget*>(object);
            return widget && hasExclusiveButtons(*widget)
                       ? new QAccessibleWidget(widget, QAccessible::Grouping)
                       : nullptr;
        });
    });
}

} // namespace lavena
