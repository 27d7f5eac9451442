#pragma once

#include <QAbstractScrollArea>
#include <QBasicTimer>
#include <QElapsedTimer>
#include <QMargins>
#include <QPointer>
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

/// Sets where lines may break. In a TextColumn, a word that doesn't fit is broken in any case.
void wrap(QTextDocument& text, QTextOption::WrapMode mode);

/// A column with any number of texts. Only visible rows are laid out; the height of the others is guessed.
/// The user can select and copy across rows. While rows change, the text on screen stays where it is, unless
/// the user is at the end: then the end stays visible.
///
/// Derived classes supply the rows and report when they change.
class TextColumn : public QAbstractScrollArea {
public:
    TextColumn();
    ~TextColumn() override;

    /// Whether the last row's lower edge is in sight.
    bool isAtEnd() const { return isAtEnd_; }
    void scrollToEnd(bool isAnimated = false);
    void selectAll();
    void copy() const;
    QString selectedText() const;

    std::function<void()> onScroll;             ///< what is in sight may have changed
    std::function<void(const QString&)> onLink; ///< the user follows a link to this address

    struct Row {
        std::unique_ptr<QTextDocument> text; ///< null if the row is a widget
        QMargins margins;                    ///< around the text
        std::function<void(QPainter&, const QRectF& text)> drawBackground = {}; ///< behind the text
        QString separator = "\n\n"; ///< between the previous row and this one, when both are copied
        QString copied = {};        ///< if set, replaces the text when the whole row is copied
    };
    virtual std::size_t count() const = 0;
    /// The visible rows, for screen readers.
    std::size_t firstVisible() const { return first_; }
    std::size_t visibleEnd() const { return end_; }
    QRect boxOf(std::size_t index) const;       ///< in the viewport; for visible rows only
    QWidget* widgetOf(std::size_t index) const; ///< null if the row is a text
    /// What a screen reader reads out.
    virtual QString spoken(std::size_t index) const;

protected:
    virtual Row row(std::size_t index) const = 0;
    virtual int guessedHeight(std::size_t index, int width) const = 0;
    /// The widget of a row that has no text; the derived class owns it.
    virtual QWidget* widget(std::size_t) const { return nullptr; }

    /// All rows were replaced: scrolls to the end.
    void reset();
    /// A row was inserted at this index.
    void inserted(std::size_t index);
    /// The rows from this index on were replaced. Each may begin like the old one, so the selection stays.
    void replaced(std::size_t first);
    /// The same rows look different now.
    void restyled();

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
    struct Slot {
        int height = 0; ///< guessed until it is measured
        bool isMeasured = false;
        std::unique_ptr<Row> laidOut; ///< while visible or nearly so
    };
    /// A position in a row's text.
    struct TextPosition {
        std::size_t row = 0;
        int letter = 0;
        auto operator<=>(const TextPosition&) const = default;
    };
    struct Link {
        std::size_t row = 0;
        int from = 0, to = 0;
        QString address;
        bool operator==(const Link&) const = default;
    };

    Row& laidOut(std::size_t index);
    int measured(std::size_t index);
    void arrange(); ///< places and repaints the visible rows
    void place();
    void placeFromTop();
    void placeFromEnd();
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
    void selectUnit(int unit, const QPoint& point);
    void follow(const QString& link);
    std::vector<Link> visibleLinks();

    QWidget *upperEdge_, *lowerEdge_;
    std::vector<Slot> slots_;
    std::size_t first_ = 0, end_ = 0; ///< the visible rows; `end_` is the first one after them
    int clippedTop_ = 0;              ///< pixels of the first row above the upper edge
    int position_ = 0;                ///< of the scroll bar, as it was last set
    bool isAtEnd_ = true, isArranging_ = false;
    std::size_t laidFrom_ = 0, laidTo_ = 0; ///< no row outside this range is laid out

    TextPosition anchor_, cursor_; ///< the ends of the selection
    bool isSelecting_ = false;     ///< the mouse button is down
    bool wasAtEnd_ = true;         ///< when the button was pressed
    QPoint pointer_;
    QString pressedLink_;
    QBasicTimer edgeTimer_; ///< scrolls while the user selects text beyond an edge
    QElapsedTimer sinceDoubleClick_;
    std::optional<Link> focusedLink_;
    std::vector<QPointer<QWidget>> shown_; ///< the visible widgets
    QPointer<QAbstractAnimation> animation_;
};

} // namespace lavena
