#pragma once

#include <QAbstractScrollArea>
#include <QBasicTimer>
#include <QElapsedTimer>
#include <QMargins>
#include <QPointer>
#include <QTextCursor>
#include <QTextDocument>
#include <QTextOption>

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

class QAbstractAnimation;
class QPainter;

namespace lavena {

/// Sets where lines may break. In a TextColumn, a word that is wider than the column is broken in any case.
void wrap(QTextDocument& text, QTextOption::WrapMode mode);

/// A scrolling column with any number of rows, usually texts. Only the rows near the visible part are laid
/// out, and the height of the others is estimated. The user can select and copy text across rows.
///
/// While rows change, the text on screen stays where it is. But if the end of the last row is visible, the
/// column scrolls so that it stays visible.
///
/// A derived class supplies the rows, and calls a protected function when they change.
class TextColumn : public QAbstractScrollArea {
public:
    TextColumn();
    ~TextColumn() override;

    /// Returns whether the end of the last row is visible.
    bool isAtEnd() const { return isAtEnd_; }
    void scrollToEnd(bool isAnimated = false);
    void selectAll();
    void copy() const;
    QString selectedText() const;

    std::function<void()> onScroll;             ///< called when other rows may have become visible
    std::function<void(const QString&)> onLink; ///< called with a link's address when the user opens it

    /// A row, as the derived class supplies it.
    struct Row {
        std::unique_ptr<QTextDocument> text; ///< null if the row is a widget
        QMargins margins;                    ///< space around the text
        std::function<void(QPainter&, const QRectF& textBox)> drawBackground = {}; ///< behind the text
        /// What separates the texts of the previous row and this one in the clipboard.
        QString separator = "\n\n";
        /// What the clipboard gets when the whole row is copied. If empty, it gets `text`.
        QString clipboardText = {};
    };
    virtual std::size_t count() const = 0;
    /// The visible rows are those from the index firstVisible() up to, but not including, visibleEnd().
    std::size_t firstVisible() const { return firstVisible_; }
    std::size_t visibleEnd() const { return visibleEnd_; }
    QRect boxOf(std::size_t index) const;           ///< where a visible row is in the viewport
    QWidget* widgetOrNull(std::size_t index) const; ///< the row's widget, or null if it is a text
    virtual QString screenReaderText(std::size_t index) const;

protected:
    virtual Row row(std::size_t index) const = 0;
    virtual int estimatedHeight(std::size_t index, int width) const = 0;
    /// Returns the widget of a row that has no text. The derived class owns it.
    virtual QWidget* widget(std::size_t) const { return nullptr; }

    /// Call this when all rows were replaced. Scrolls to the end.
    void reset();
    /// Call this when there is a new row at this index.
    void insertRow(std::size_t index);
    /// Call this when the rows from this index on were replaced. The selection keeps its positions in the
    /// texts. They usually remain right, because most changes only add text at a row's end.
    void reloadRowsFrom(std::size_t first);
    /// Call this when the rows are the same but look different, for example in other colours.
    void restyleRows();

    bool event(QEvent* event) override;
    bool viewportEvent(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void timerEvent(QTimerEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool isNext) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    struct RowLayout {
        int height = 0; ///< estimated until it is measured
        bool isMeasured = false;
        std::unique_ptr<Row> content; ///< null unless the row is visible or nearly so
    };
    /// A position in a row's text.
    struct TextPosition {
        std::size_t row = 0;
        int letter = 0;
        auto operator<=>(const TextPosition&) const = default;
    };
    /// A link, and its first and last position in the row's text.
    struct Link {
        std::size_t row = 0;
        int from = 0, to = 0;
        QString address;
        bool operator==(const Link&) const = default;
    };

    Row& layOut(std::size_t index);
    int measuredHeight(std::size_t index);
    void refresh();   ///< calls placeRows(), and repaints the rows
    void placeRows(); ///< finds out which rows are visible, and where
    void keepFirstVisibleRowInPlace();
    void showLastRows();
    void placeWidgets();
    void moveScrollBar();
    void forgetFarRows();
    void moveBy(int pixels);
    void moveTo(int position);
    void stopAnimation();

    void paintRow(QPainter& painter, std::size_t index, int top);
    TextPosition positionAt(const QPoint& point);
    QString linkAt(const QPoint& point);
    void select(const TextPosition& anchor, const TextPosition& cursor);
    void selectUnit(QTextCursor::SelectionType unit, const QPoint& point);
    void follow(const QString& link);
    std::vector<Link> visibleLinks();

    QWidget *upperEdge_, *lowerEdge_; ///< lines that are shown while the text continues beyond that edge
    std::vector<RowLayout> layouts_;  ///< one for each row
    std::size_t firstVisible_ = 0, visibleEnd_ = 0; ///< see firstVisible()
    int clippedTop_ = 0;         ///< how many pixels of the first visible row are above the upper edge
    int lastScrollPosition_ = 0; ///< the value that the scroll bar had after the last scrolling
    bool isAtEnd_ = true, isPlacing_ = false;     ///< `isPlacing_` is true while placeRows() runs
    std::size_t laidOutFrom_ = 0, laidOutTo_ = 0; ///< all rows that are laid out are in this range

    TextPosition anchor_, cursor_;    ///< the ends of the selection
    bool isSelecting_ = false;        ///< whether the user holds the mouse button down to select text
    bool wasAtEndWhenPressed_ = true; ///< whether the end was visible when the button was pressed
    QPoint pointer_;                  ///< where the mouse was last seen
    QString pressedLink_;             ///< the link on which the mouse button was pressed
    QBasicTimer edgeTimer_;           ///< scrolls while the user drags the selection beyond an edge
    QElapsedTimer sinceDoubleClick_;
    std::optional<Link> focusedLink_;
    std::vector<QPointer<QWidget>> shownWidgets_; ///< the widgets of the visible rows
    QPointer<QAbstractAnimation> animation_;
};

} // namespace lavena
