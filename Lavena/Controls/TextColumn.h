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

/// Where its lines may break. In a TextColumn words break at the latest where they don't fit.
void wrap(QTextDocument& text, QTextOption::WrapMode mode);

/// A column of texts, as many as there may be. Only what is seen is laid out; of the rest it guesses the
/// height. The user marks and copies across rows. What he reads stays where it is while rows change, unless
/// he looks at the end: then the end stays in sight.
///
/// Derived classes say what the rows are, and tell when they change.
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
        std::unique_ptr<QTextDocument> text;                            ///< null where a widget stands
        QMargins margins;                                               ///< around the text
        std::function<void(QPainter&, const QRectF& text)> behind = {}; ///< draws what lies under the text
        QString separator = "\n\n"; ///< from the row before, when both are copied
        QString copied = {};        ///< if set, what is copied of the whole row
    };
    virtual std::size_t count() const = 0;
    /// What is in sight, for those who read it out.
    std::size_t firstInSight() const { return first_; }
    std::size_t endOfSight() const { return end_; }
    QRect boxOf(std::size_t index) const;       ///< in the viewport; of a row in sight
    QWidget* widgetOf(std::size_t index) const; ///< null where a text stands
    /// What a screen reader says.
    virtual QString spoken(std::size_t index) const;

protected:
    virtual Row row(std::size_t index) const = 0;
    virtual int guessedHeight(std::size_t index, int width) const = 0;
    /// What stands in place of a text; the derived class keeps it.
    virtual QWidget* widget(std::size_t) const { return nullptr; }

    /// All rows are others now: shows their end.
    void reset();
    /// A new row stands here.
    void inserted(std::size_t index);
    /// From here on the rows are others, though each may begin like the one before.
    void replaced(std::size_t first);
    /// The same rows look different.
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
        std::unique_ptr<Row> laid; ///< while in sight or nearly so
    };
    /// A letter of a row.
    struct Place {
        std::size_t row = 0;
        int letter = 0;
        auto operator<=>(const Place&) const = default;
    };
    struct Link {
        std::size_t row = 0;
        int from = 0, to = 0;
        QString address;
        bool operator==(const Link&) const = default;
    };

    Row& laid(std::size_t index);
    int measured(std::size_t index);
    void arrange(); ///< places what is in sight, and draws it anew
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
    Place placeAt(const QPoint& point);
    QString linkAt(const QPoint& point);
    void select(const Place& anchor, const Place& cursor);
    void selectUnit(int unit, const QPoint& point);
    void follow(const QString& link);
    std::vector<Link> linksInSight();

    QWidget *upperEdge_, *lowerEdge_;
    std::vector<Slot> slots_;
    std::size_t first_ = 0, end_ = 0; ///< the rows in sight: from the first to before the end
    int cut_ = 0;                     ///< so many pixels of the first lie above the upper edge
    int position_ = 0;                ///< of the scroll bar, as it was last set
    bool isAtEnd_ = true, isArranging_ = false;
    std::size_t laidFrom_ = 0, laidTo_ = 0; ///< no row outside is laid out

    Place anchor_, cursor_;    ///< the selection lies between
    bool isSelecting_ = false; ///< the pointer's button is down
    bool wasAtEnd_ = true;     ///< when it went down
    QPoint pointer_;
    QString pressedLink_;
    QBasicTimer edgeTimer_; ///< while the pointer marks text beyond an edge
    QElapsedTimer sinceDoubleClick_;
    std::optional<Link> focusedLink_;
    std::vector<QPointer<QWidget>> shown_; ///< the widgets in sight
    QPointer<QAbstractAnimation> animation_;
};

} // namespace lavena
