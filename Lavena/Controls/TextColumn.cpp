#include "Lavena/Controls/TextColumn.h"

#include "Lavena/Controls/Accessibility.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Texts/L.h"

#include <QAbstractTextDocumentLayout>
#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QHelpEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QTextBlock>
#include <QTextCursor>
#include <QToolTip>
#include <QVariantAnimation>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>

namespace lavena {

namespace {

constexpr std::size_t nearbyRows = 40; ///< number of rows above and below the visible ones that stay laid out

int endPosition(const QTextDocument& text) { return text.characterCount() - 1; }

/// Returns a cursor that selects the text between two positions.
QTextCursor between(QTextDocument& text, int from, int to) {
    QTextCursor cursor(&text);
    cursor.setPosition(std::clamp(from, 0, endPosition(text)));
    cursor.setPosition(std::clamp(to, 0, endPosition(text)), QTextCursor::KeepAnchor);
    return cursor;
}

/// A thin line at an edge, which shows that the text continues beyond it.
class Hairline : public QWidget {
public:
    using QWidget::QWidget;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter(this).fillRect(rect(), Style::colour(Style::Colour::hairline));
    }
};

} // namespace

void wrap(QTextDocument& text, QTextOption::WrapMode mode) {
    QTextOption option = text.defaultTextOption();
    option.setWrapMode(mode);
    text.setDefaultTextOption(option);
}

TextColumn::TextColumn() : upperEdge_(new Hairline(this)), lowerEdge_(new Hairline(this)) {
    installAccessibility();
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // The scroll bar is always shown. If it appeared later, all texts would have to be wrapped again.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setFocusPolicy(Qt::StrongFocus);
    viewport()->setMouseTracking(true);
    viewport()->setCursor(Qt::IBeamCursor);
    connect(verticalScrollBar(), &QScrollBar::sliderReleased, this, [this] { refresh(); });
}

TextColumn::~TextColumn() = default;

// Rows and their heights

/// Lays the row out if it isn't yet, which also measures its height.
TextColumn::Row& TextColumn::layOut(std::size_t index) {
    RowLayout& layout = layouts_[index];
    if (layout.content) return *layout.content;
    layout.content = std::make_unique<Row>(row(index));
    const bool isFirstLaidOut = laidOutTo_ == 0;
    laidOutFrom_ = isFirstLaidOut ? index : std::min(laidOutFrom_, index);
    laidOutTo_ = std::max(laidOutTo_, index + 1);
    Row& row = *layout.content;
    const int width = viewport()->width() - row.margins.left() - row.margins.right();
    double height;
    if (row.text) {
        row.text->setTextWidth(std::max(width, 1));
        if (row.text->size().width() > width) wrap(*row.text, QTextOption::WrapAtWordBoundaryOrAnywhere);
        height = row.text->size().height();
    } else {
        QWidget* rowWidget = widget(index);
        height = rowWidget->hasHeightForWidth() ? rowWidget->heightForWidth(width)
                                                : rowWidget->sizeHint().height();
    }
    layout.height = int(std::ceil(height)) + row.margins.top() + row.margins.bottom();
    layout.isMeasured = true;
    return row;
}

int TextColumn::measuredHeight(std::size_t index) {
    if (!layouts_[index].isMeasured) layOut(index);
    return layouts_[index].height;
}

void TextColumn::reset() {
    stopAnimation();
    layouts_.clear();
    anchor_ = cursor_ = {};
    focusedLink_.reset();
    laidOutFrom_ = laidOutTo_ = firstVisible_ = 0;
    isAtEnd_ = true;
    isSelecting_ = false;
    reloadRowsFrom(0);
}

void TextColumn::insertRow(std::size_t index) {
    RowLayout layout;
    layout.height = estimatedHeight(index, viewport()->width());
    layouts_.insert(layouts_.begin() + std::ptrdiff_t(index), std::move(layout));
    // The rows from this index on now have the next number.
    const auto shift = [index](std::size_t& row) {
        if (row >= index) ++row;
    };
    shift(firstVisible_);
    shift(visibleEnd_);
    const auto before = std::tuple(firstVisible_, visibleEnd_, clippedTop_);
    shift(laidOutFrom_);
    if (index < laidOutTo_) ++laidOutTo_; // unlike shift(), leaves out a new row right after the range
    shift(anchor_.row);
    shift(cursor_.row);
    if (focusedLink_) shift(focusedLink_->row);
    placeRows();
    // Repaint only if the new row is visible or has moved the others.
    const bool isSeen = index >= firstVisible_ && index < visibleEnd_;
    if (isSeen || before != std::tuple(firstVisible_, visibleEnd_, clippedTop_)) viewport()->update();
}

void TextColumn::reloadRowsFrom(std::size_t first) {
    const std::size_t rows = count();
    for (std::size_t i = first; i < std::min(rows, layouts_.size()); ++i) layouts_[i] = {};
    layouts_.resize(rows);
    for (std::size_t i = first; i < rows; ++i) layouts_[i].height = estimatedHeight(i, viewport()->width());
    for (TextPosition* position : {&anchor_, &cursor_})
        if (position->row >= rows) *position = {};
    if (focusedLink_ && focusedLink_->row >= first) focusedLink_.reset();
    laidOutTo_ = std::min({laidOutTo_, first, rows});
    laidOutFrom_ = std::min(laidOutFrom_, laidOutTo_);
    refresh();
}

void TextColumn::restyleRows() {
    // The old heights are kept as estimates.
    for (RowLayout& layout : layouts_) {
        layout.isMeasured = false;
        layout.content.reset();
    }
    laidOutFrom_ = laidOutTo_ = 0;
    refresh();
}

// The visible rows

void TextColumn::refresh() {
    placeRows();
    viewport()->update();
}

void TextColumn::placeRows() {
    if (isPlacing_) return;
    isPlacing_ = true;
    // The text must not move while the user selects some of it.
    isAtEnd_ && !isSelecting_ ? showLastRows() : keepFirstVisibleRowInPlace();
    placeWidgets();
    forgetFarRows();
    moveScrollBar();
    isPlacing_ = false;
    upperEdge_->setGeometry(0, 0, width(), 1);
    upperEdge_->setVisible(firstVisible_ > 0 || clippedTop_ > 0);
    lowerEdge_->setGeometry(0, height() - 1, width(), 1);
    lowerEdge_->setVisible(!isAtEnd_);
    if (onScroll) onScroll();
}

/// Keeps the first visible row where it is, and finds out how many rows fit below it. If they don't fill the
/// column, shows the last rows instead.
void TextColumn::keepFirstVisibleRowInPlace() {
    moveBy(0); // moves on to the next row if the first one has become too short to be visible
    int y = -clippedTop_;
    for (visibleEnd_ = firstVisible_; visibleEnd_ < layouts_.size() && y < viewport()->height();
         ++visibleEnd_)
        y += measuredHeight(visibleEnd_);
    isAtEnd_ = visibleEnd_ == layouts_.size() && y <= viewport()->height();
    const bool hasGapBelow = y < viewport()->height();
    if (hasGapBelow) showLastRows();
}

/// Shows the end of the last row at the lower edge, and finds out how many rows fit above it.
void TextColumn::showLastRows() {
    int remainingHeight = viewport()->height();
    for (firstVisible_ = visibleEnd_ = layouts_.size(); firstVisible_ > 0 && remainingHeight > 0;)
        remainingHeight -= measuredHeight(--firstVisible_);
    clippedTop_ = std::max(0, -remainingHeight);
    isAtEnd_ = true;
}

/// Shows the widgets of the visible rows, and hides those of the others.
void TextColumn::placeWidgets() {
    std::vector<QPointer<QWidget>> shown;
    for (std::size_t i = firstVisible_; i < visibleEnd_; ++i)
        if (const Row& row = layOut(i); !row.text) {
            QWidget* rowWidget = shown.emplace_back(widget(i));
            QRect box = boxOf(i).marginsRemoved(row.margins);
            // A widget with wrapped text keeps the full width, at which its height was measured.
            if (!rowWidget->hasHeightForWidth())
                box.setWidth(std::min(box.width(), rowWidget->sizeHint().width()));
            rowWidget->setGeometry(box);
            rowWidget->show();
        }
    for (const auto& widget : shownWidgets_)
        if (widget && std::ranges::find(shown, widget) == shown.end()) widget->hide();
    shownWidgets_ = std::move(shown);
}

/// Frees the layouts of rows far from the visible ones.
void TextColumn::forgetFarRows() {
    const std::size_t from = firstVisible_ > nearbyRows ? firstVisible_ - nearbyRows : 0;
    const std::size_t to = std::min(visibleEnd_ + nearbyRows, layouts_.size());
    for (std::size_t i = laidOutFrom_; i < laidOutTo_; ++i)
        if (i < from || i >= to) layouts_[i].content.reset();
    laidOutFrom_ = std::max(laidOutFrom_, from);
    laidOutTo_ = std::min(laidOutTo_, to);
}

/// Updates the scroll bar. Its length is the height of all rows, most of which is estimated.
void TextColumn::moveScrollBar() {
    QScrollBar& bar = *verticalScrollBar();
    if (bar.isSliderDown()) return; // the user is dragging it
    const auto heightOf = [this](std::size_t from, std::size_t to) {
        return std::accumulate(layouts_.begin() + std::ptrdiff_t(from), layouts_.begin() + std::ptrdiff_t(to),
                               0, [](int height, const RowLayout& layout) { return height + layout.height; });
    };
    const int above = heightOf(0, firstVisible_), height = viewport()->height();
    bar.setPageStep(height);
    bar.setSingleStep(Style::layoutUnits(4)); // a line of text
    bar.setRange(0, std::max(0, above + heightOf(firstVisible_, layouts_.size()) - height));
    bar.setValue(above + clippedTop_);
    lastScrollPosition_ = bar.value();
}

QRect TextColumn::boxOf(std::size_t index) const {
    int y = -clippedTop_;
    for (std::size_t i = firstVisible_; i < index; ++i) y += layouts_[i].height;
    return {0, y, viewport()->width(), layouts_[index].height};
}

void TextColumn::scrollContentsBy(int, int) {
    if (isPlacing_) return;
    const QScrollBar& bar = *verticalScrollBar();
    const int distance = bar.value() - lastScrollPosition_;
    if (distance == 0) return;
    stopAnimation();
    // For a short distance, measure the rows, so that the text moves exactly as far as the user scrolls. For
    // a long one, that would take too long.
    std::abs(distance) < 2 * viewport()->height() ? moveBy(distance) : moveTo(bar.value());
    isAtEnd_ = bar.value() == bar.maximum();
    lastScrollPosition_ = bar.value();
    refresh();
}

/// Moves the text up by this distance, or down if it is negative, by the measured heights of the rows.
void TextColumn::moveBy(int pixels) {
    clippedTop_ += pixels;
    while (clippedTop_ < 0 && firstVisible_ > 0) clippedTop_ += measuredHeight(--firstVisible_);
    clippedTop_ = std::max(clippedTop_, 0);
    while (firstVisible_ + 1 < layouts_.size() && clippedTop_ >= measuredHeight(firstVisible_))
        clippedTop_ -= measuredHeight(firstVisible_++);
}

/// Moves the text to a position of the scroll bar, by the estimated heights of the rows.
void TextColumn::moveTo(int position) {
    firstVisible_ = 0;
    clippedTop_ = position;
    while (firstVisible_ + 1 < layouts_.size() && clippedTop_ >= layouts_[firstVisible_].height)
        clippedTop_ -= layouts_[firstVisible_++].height;
}

void TextColumn::scrollToEnd(bool isAnimated) {
    stopAnimation();
    isAtEnd_ = true;
    isSelecting_ = false;
    refresh();
    if (!isAnimated || layouts_.empty()) return;
    // The animation begins one page before the end, however far away the end is.
    const int pageHeight = viewport()->height();
    auto* animation = new QVariantAnimation(this);
    animation->setDuration(250);
    animation->setEasingCurve(QEasingCurve::OutCubic);
    animation->setStartValue(pageHeight);
    animation->setEndValue(0);
    connect(animation, &QVariantAnimation::valueChanged, this, [this](const QVariant& value) {
        const int remainingPixels = value.toInt();
        showLastRows();
        if (remainingPixels > 0) moveBy(-remainingPixels);
        isAtEnd_ = remainingPixels == 0;
        refresh();
    });
    animation_ = animation;
    animation->start(QAbstractAnimation::DeleteWhenStopped);
}

void TextColumn::stopAnimation() {
    if (animation_) animation_->stop();
}

void TextColumn::resizeEvent(QResizeEvent* event) {
    QAbstractScrollArea::resizeEvent(event);
    if (event->size().width() == event->oldSize().width()) return refresh();
    for (std::size_t i = 0; i < layouts_.size(); ++i) layouts_[i] = {estimatedHeight(i, viewport()->width())};
    laidOutFrom_ = laidOutTo_ = 0;
    refresh();
}

void TextColumn::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::FontChange) restyleRows();
}

// Drawing

void TextColumn::paintEvent(QPaintEvent* event) {
    QPainter painter(viewport());
    int top = -clippedTop_;
    for (std::size_t i = firstVisible_; i < visibleEnd_; ++i) {
        const bool needsPainting =
            top <= event->rect().bottom() && top + layouts_[i].height > event->rect().top();
        if (needsPainting) paintRow(painter, i, top);
        top += layouts_[i].height;
    }
    if (hasFocus() && !focusedLink_ && window()->testAttribute(Qt::WA_KeyboardFocusChange))
        Style::drawBox(painter, viewport()->rect(), Qt::transparent,
                       Style::colour(Style::Colour::accent, 0.5), Style::cornerRadius(), 2);
}

void TextColumn::paintRow(QPainter& painter, std::size_t index, int top) {
    Row& row = layOut(index);
    if (!row.text) return;
    const QPointF corner(row.margins.left(), top + row.margins.top());
    if (row.drawBackground) row.drawBackground(painter, {corner, row.text->size()});

    QAbstractTextDocumentLayout::PaintContext context;
    context.palette.setColor(QPalette::Text, Style::colour(Style::Colour::text));
    const auto highlight = [&](int from, int to, const QColor& back, const QColor& front) {
        QAbstractTextDocumentLayout::Selection selection;
        selection.format.setBackground(back);
        selection.format.setForeground(front);
        // Highlight each paragraph on its own. In a highlight across paragraphs, the end of each one would be
        // highlighted, too, as if it were a letter.
        for (QTextBlock block = row.text->begin(); block.isValid(); block = block.next()) {
            const int start = std::max(from, block.position()),
                      end = std::min(to, block.position() + block.length() - 1);
            if (start >= end) continue;
            selection.cursor = between(*row.text, start, end);
            context.selections.append(selection);
        }
    };
    const auto [from, to] = std::minmax(anchor_, cursor_);
    if (from != to && from.row <= index && index <= to.row)
        highlight(from.row == index ? from.letter : 0, to.row == index ? to.letter : endPosition(*row.text),
                  Style::colour(Style::Colour::accent), Style::colour(Style::Colour::onAccent));
    if (focusedLink_ && focusedLink_->row == index && hasFocus())
        highlight(focusedLink_->from, focusedLink_->to, Style::colour(Style::Colour::accent, 0.25),
                  Style::colour(Style::Colour::accent));
    painter.save();
    painter.translate(corner);
    row.text->documentLayout()->draw(&painter, context);
    painter.restore();
}

// Selecting and copying

/// Returns the position in the text that is nearest to a point of the viewport.
TextColumn::TextPosition TextColumn::positionAt(const QPoint& point) {
    if (layouts_.empty()) return {};
    int top = -clippedTop_;
    std::size_t index = firstVisible_;
    for (; index + 1 < visibleEnd_ && point.y() >= top + layouts_[index].height; ++index)
        top += layouts_[index].height;
    const Row& row = layOut(index);
    if (!row.text) return {index, 0};
    const QPointF inText = point - QPointF(row.margins.left(), top + row.margins.top());
    return {index, row.text->documentLayout()->hitTest(inText, Qt::FuzzyHit)};
}

/// Returns the address of the link at a point of the viewport, or an empty text if there is none.
QString TextColumn::linkAt(const QPoint& point) {
    int top = -clippedTop_;
    std::size_t index = firstVisible_;
    for (; index < visibleEnd_ && point.y() >= top + layouts_[index].height; ++index)
        top += layouts_[index].height;
    const Row* row = index < visibleEnd_ ? layouts_[index].content.get() : nullptr;
    if (!row || !row->text) return {};
    const QPointF inText = point - QPointF(row->margins.left(), top + row->margins.top());
    return row->text->documentLayout()->anchorAt(inText);
}

void TextColumn::select(const TextPosition& anchor, const TextPosition& cursor) {
    anchor_ = anchor;
    cursor_ = cursor;
    viewport()->update();
}

void TextColumn::selectAll() {
    if (layouts_.empty()) return;
    const std::size_t last = layouts_.size() - 1;
    const Row& row = layOut(last);
    select({}, {last, row.text ? endPosition(*row.text) : 0});
}

QString TextColumn::selectedText() const {
    const auto [from, to] = std::minmax(anchor_, cursor_);
    QString text;
    if (from == to) return text;
    for (std::size_t i = from.row; i <= to.row; ++i) {
        const Row row = this->row(i);
        if (!row.text) continue;
        const int textEnd = endPosition(*row.text);
        const int selectionStart = i == from.row ? from.letter : 0;
        const int selectionEnd = i == to.row ? std::min(to.letter, textEnd) : textEnd;
        const bool isWholeRow = selectionStart == 0 && selectionEnd == textEnd;
        if (!text.isEmpty()) text += row.separator;
        if (isWholeRow && !row.clipboardText.isEmpty())
            text += row.clipboardText;
        else
            text += between(*row.text, selectionStart, selectionEnd)
                        .selectedText()
                        .replace(QChar::ParagraphSeparator, '\n');
    }
    return text.replace(QChar::LineSeparator, '\n').replace(QChar::Nbsp, ' ');
}

QString TextColumn::screenReaderText(std::size_t index) const {
    const Row row = this->row(index);
    return row.text ? row.text->toPlainText() : QString();
}

QWidget* TextColumn::widgetOrNull(std::size_t index) const {
    return row(index).text ? nullptr : widget(index);
}

void TextColumn::copy() const {
    if (const QString text = selectedText(); !text.isEmpty()) QApplication::clipboard()->setText(text);
}

/// Selects the word or paragraph at this point.
void TextColumn::selectUnit(QTextCursor::SelectionType unit, const QPoint& point) {
    if (layouts_.empty()) return;
    const auto [index, letter] = positionAt(point);
    const Row& row = layOut(index);
    if (!row.text) return;
    QTextCursor cursor(row.text.get());
    cursor.setPosition(letter);
    cursor.select(unit);
    select({index, cursor.selectionStart()}, {index, cursor.selectionEnd()});
}

void TextColumn::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    stopAnimation();
    focusedLink_.reset();
    pointer_ = event->pos();
    const bool isThirdClick =
        sinceDoubleClick_.isValid() && sinceDoubleClick_.elapsed() < QApplication::doubleClickInterval();
    sinceDoubleClick_.invalidate();
    if (isThirdClick) return selectUnit(QTextCursor::BlockUnderCursor, event->pos());
    pressedLink_ = linkAt(event->pos());
    const TextPosition pressed = positionAt(event->pos());
    isSelecting_ = true;
    wasAtEndWhenPressed_ = isAtEnd_;
    select(event->modifiers() & Qt::ShiftModifier ? anchor_ : pressed, pressed);
}

void TextColumn::mouseMoveEvent(QMouseEvent* event) {
    if (!isSelecting_)
        return viewport()->setCursor(linkAt(event->pos()).isEmpty() ? Qt::IBeamCursor
                                                                    : Qt::PointingHandCursor);
    pointer_ = event->pos();
    select(anchor_, positionAt(pointer_));
    if (viewport()->rect().contains(pointer_))
        edgeTimer_.stop();
    else if (!edgeTimer_.isActive())
        edgeTimer_.start(16, this); // milliseconds: about 60 times a second
}

void TextColumn::timerEvent(QTimerEvent* event) {
    if (event->timerId() != edgeTimer_.timerId()) return QAbstractScrollArea::timerEvent(event);
    const int beyond = pointer_.y() < 0 ? pointer_.y() : pointer_.y() - viewport()->height();
    // The further the pointer is beyond the edge, the faster the text scrolls.
    verticalScrollBar()->setValue(verticalScrollBar()->value() + beyond / 4);
    select(anchor_, positionAt(pointer_));
}

void TextColumn::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    edgeTimer_.stop();
    isSelecting_ = false;
    if (anchor_ == cursor_) {
        if (!pressedLink_.isEmpty() && linkAt(event->pos()) == pressedLink_) follow(pressedLink_);
        // While the button was down, the text stood still, so rows that were added aren't visible yet.
        if (wasAtEndWhenPressed_ && !isAtEnd_) scrollToEnd();
    } else if (QClipboard* clipboard = QApplication::clipboard(); clipboard->supportsSelection()) {
        clipboard->setText(selectedText(), QClipboard::Selection);
    }
    pressedLink_.clear();
}

void TextColumn::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    selectUnit(QTextCursor::WordUnderCursor, event->pos());
    sinceDoubleClick_.start();
}

/// Shows the address of a link as its tooltip, because the link's text may name another one.
bool TextColumn::viewportEvent(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QAbstractScrollArea::viewportEvent(event);
    const auto* help = static_cast<QHelpEvent*>(event);
    const QString address = linkAt(help->pos());
    // The tooltip has one line. If the address is too long, its beginning is shown, which says whose it is.
    const QString line =
        QFontMetrics(QToolTip::font()).elidedText(address, Qt::ElideRight, viewport()->width());
    QToolTip::showText(help->globalPos(),
                       address.isEmpty() ? QString()
                                         : "<p style='white-space:pre'>" + line.toHtmlEscaped() + "</p>",
                       viewport());
    return true;
}

void TextColumn::contextMenuEvent(QContextMenuEvent* event) {
    QMenu menu(this);
    menu.addAction(escapedForButton(L::copy()), QKeySequence::Copy, this, [this] { copy(); })
        ->setEnabled(anchor_ != cursor_);
    menu.addAction(escapedForButton(L::selectAll()), QKeySequence::SelectAll, this, [this] { selectAll(); })
        ->setEnabled(!layouts_.empty());
    menu.exec(event->globalPos());
}

// The keyboard

bool TextColumn::event(QEvent* event) {
    // Claims the keys of Copy and Select All for keyPressEvent(). Otherwise, the window's menu would get
    // them.
    if (event->type() == QEvent::ShortcutOverride) {
        const auto* key = static_cast<QKeyEvent*>(event);
        if (key->matches(QKeySequence::Copy) || key->matches(QKeySequence::SelectAll)) event->accept();
    }
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) viewport()->update();
    return QAbstractScrollArea::event(event);
}

void TextColumn::keyPressEvent(QKeyEvent* event) {
    QScrollBar& bar = *verticalScrollBar();
    if (event->matches(QKeySequence::Copy)) return copy();
    if (event->matches(QKeySequence::SelectAll)) return selectAll();
    switch (event->key()) {
    case Qt::Key_Home:
        return bar.setValue(0);
    case Qt::Key_End:
        return scrollToEnd();
    case Qt::Key_Space:
        return bar.triggerAction(event->modifiers() & Qt::ShiftModifier ? QScrollBar::SliderPageStepSub
                                                                        : QScrollBar::SliderPageStepAdd);
    case Qt::Key_Return:
    case Qt::Key_Enter:
        if (focusedLink_) return follow(focusedLink_->address);
        break;
    default:
        break;
    }
    QAbstractScrollArea::keyPressEvent(event);
}

void TextColumn::follow(const QString& link) {
    if (onLink) onLink(link);
}

std::vector<TextColumn::Link> TextColumn::visibleLinks() {
    std::vector<Link> links;
    for (std::size_t i = firstVisible_; i < visibleEnd_; ++i) {
        const Row& row = layOut(i);
        if (!row.text) continue;
        for (QTextBlock block = row.text->begin(); block.isValid(); block = block.next())
            for (auto part = block.begin(); !part.atEnd(); ++part) {
                const QTextFragment fragment = part.fragment();
                const QString address = fragment.charFormat().anchorHref();
                if (address.isEmpty()) continue;
                const int from = fragment.position(), to = from + fragment.length();
                // A link may go on in another style.
                Link* last = links.empty() ? nullptr : &links.back();
                if (last && last->row == i && last->to == from && last->address == address)
                    last->to = to;
                else
                    links.push_back({i, from, to, address});
            }
    }
    return links;
}

/// Makes the Tab key move from one visible link to the next, and after the last one to the next control.
bool TextColumn::focusNextPrevChild(bool isNext) {
    const std::vector<Link> links = visibleLinks();
    // -1 means that no link has the focus yet.
    const auto current = focusedLink_ ? std::ranges::find(links, *focusedLink_) - links.begin() : -1;
    const auto next = current + (isNext ? 1 : -1);
    viewport()->update();
    focusedLink_.reset();
    if (next < 0 || next >= std::ssize(links)) return QAbstractScrollArea::focusNextPrevChild(isNext);
    focusedLink_ = links[std::size_t(next)];
    return true;
}

} // namespace lavena
