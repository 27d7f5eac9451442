#include "Lavena/Controls/TextColumn.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/TextColumnAccessibility.h"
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

constexpr std::size_t kept = 40; ///< number of rows above and below the visible ones that stay laid out

int lastLetter(const QTextDocument& text) { return text.characterCount() - 1; }

/// Returns a cursor that selects the text between two positions.
QTextCursor between(QTextDocument& text, int from, int to) {
    QTextCursor cursor(&text);
    cursor.setPosition(std::clamp(from, 0, lastLetter(text)));
    cursor.setPosition(std::clamp(to, 0, lastLetter(text)), QTextCursor::KeepAnchor);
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
    installTextColumnAccessibility();
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // The scroll bar is always shown. If it appeared later, all texts would have to be wrapped again.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setFocusPolicy(Qt::StrongFocus);
    viewport()->setMouseTracking(true);
    viewport()->setCursor(Qt::IBeamCursor);
    connect(verticalScrollBar(), &QScrollBar::sliderReleased, this, [this] { arrange(); });
}

TextColumn::~TextColumn() = default;

// Rows and their heights

/// Lays the row out if it isn't yet, which also measures its height.
TextColumn::Row& TextColumn::laidOut(std::size_t index) {
    Slot& slot = slots_[index];
    if (slot.laidOut) return *slot.laidOut;
    slot.laidOut = std::make_unique<Row>(row(index));
    laidOutFrom_ = laidOutTo_ ? std::min(laidOutFrom_, index) : index;
    laidOutTo_ = std::max(laidOutTo_, index + 1);
    Row& row = *slot.laidOut;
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
    slot.height = int(std::ceil(height)) + row.margins.top() + row.margins.bottom();
    slot.isMeasured = true;
    return row;
}

int TextColumn::measuredHeight(std::size_t index) {
    if (!slots_[index].isMeasured) laidOut(index);
    return slots_[index].height;
}

void TextColumn::reset() {
    stopAnimation();
    slots_.clear();
    anchor_ = cursor_ = {};
    focusedLink_.reset();
    laidOutFrom_ = laidOutTo_ = first_ = 0;
    isAtEnd_ = true;
    isSelecting_ = false;
    replaced(0);
}

void TextColumn::inserted(std::size_t index) {
    Slot slot;
    slot.height = estimatedHeight(index, viewport()->width());
    slots_.insert(slots_.begin() + std::ptrdiff_t(index), std::move(slot));
    // The rows from this index on now have the next number.
    const auto shift = [index](std::size_t& row) { row += row >= index; };
    shift(first_);
    shift(end_);
    const auto before = std::tuple(first_, end_, clippedTop_);
    shift(laidOutFrom_);
    laidOutTo_ += laidOutTo_ > index;
    shift(anchor_.row);
    shift(cursor_.row);
    if (focusedLink_) shift(focusedLink_->row);
    place();
    // Repaint only if the new row is visible or has moved the others.
    const bool isSeen = index >= first_ && index < end_;
    if (isSeen || before != std::tuple(first_, end_, clippedTop_)) viewport()->update();
}

void TextColumn::replaced(std::size_t first) {
    const std::size_t rows = count();
    for (std::size_t i = first; i < std::min(rows, slots_.size()); ++i) slots_[i] = {};
    slots_.resize(rows);
    for (std::size_t i = first; i < rows; ++i) slots_[i].height = estimatedHeight(i, viewport()->width());
    for (TextPosition* place : {&anchor_, &cursor_})
        if (place->row >= rows) *place = {};
    if (focusedLink_ && focusedLink_->row >= first) focusedLink_.reset();
    laidOutTo_ = std::min(laidOutTo_, rows);
    laidOutFrom_ = std::min(laidOutFrom_, laidOutTo_);
    arrange();
}

void TextColumn::restyled() {
    // The old heights are kept as estimates.
    for (Slot& slot : slots_) {
        slot.isMeasured = false;
        slot.laidOut.reset();
    }
    laidOutFrom_ = laidOutTo_ = 0;
    arrange();
}

// What is in sight

void TextColumn::arrange() {
    place();
    viewport()->update();
}

void TextColumn::place() {
    if (isArranging_) return;
    isArranging_ = true;
    // The text must not move while the user selects some of it.
    isAtEnd_ && !isSelecting_ ? placeFromEnd() : placeFromTop();
    placeWidgets();
    forgetFarRows();
    moveScrollBar();
    isArranging_ = false;
    upperEdge_->setGeometry(0, 0, width(), 1);
    upperEdge_->setVisible(first_ > 0 || clippedTop_ > 0);
    lowerEdge_->setGeometry(0, height() - 1, width(), 1);
    lowerEdge_->setVisible(!isAtEnd_);
    if (onScroll) onScroll();
}

/// Keeps the first visible row where it is, and finds out how many rows fit below it.
void TextColumn::placeFromTop() {
    moveBy(0); // the first row may have shrunk
    int y = -clippedTop_;
    for (end_ = first_; end_ < slots_.size() && y < viewport()->height(); ++end_) y += measuredHeight(end_);
    isAtEnd_ = end_ == slots_.size() && y <= viewport()->height();
    if (y < viewport()->height()) placeFromEnd();
}

/// Shows the end of the last row at the lower edge, and finds out how many rows fit above it.
void TextColumn::placeFromEnd() {
    int remainingHeight = viewport()->height();
    for (first_ = end_ = slots_.size(); first_ > 0 && remainingHeight > 0;)
        remainingHeight -= measuredHeight(--first_);
    clippedTop_ = std::max(0, -remainingHeight);
    isAtEnd_ = true;
}

/// Shows the widgets of the visible rows, and hides those of the others.
void TextColumn::placeWidgets() {
    std::vector<QPointer<QWidget>> shown;
    for (std::size_t i = first_; i < end_; ++i)
        if (const Row& row = laidOut(i); !row.text) {
            QWidget* rowWidget = shown.emplace_back(widget(i));
            QRect box = boxOf(i).marginsRemoved(row.margins);
            // A widget with wrapped text keeps the full width, at which its height was measured.
            if (!rowWidget->hasHeightForWidth())
                box.setWidth(std::min(box.width(), rowWidget->sizeHint().width()));
            rowWidget->setGeometry(box);
            rowWidget->show();
        }
    for (const auto& before : shown_)
        if (before && std::ranges::find(shown, before) == shown.end()) before->hide();
    shown_ = std::move(shown);
}

/// Frees the layouts of rows far from the visible ones.
void TextColumn::forgetFarRows() {
    const std::size_t from = first_ - std::min(first_, kept), to = std::min(end_ + kept, slots_.size());
    for (std::size_t i = laidOutFrom_; i < laidOutTo_; ++i)
        if (i < from || i >= to) slots_[i].laidOut.reset();
    laidOutFrom_ = std::max(laidOutFrom_, from);
    laidOutTo_ = std::min(laidOutTo_, to);
}

/// Updates the scroll bar. Its length is the height of all rows, most of which is estimated.
void TextColumn::moveScrollBar() {
    QScrollBar& bar = *verticalScrollBar();
    if (bar.isSliderDown()) return; // the user is dragging it
    const auto sum = [this](std::size_t from, std::size_t to) {
        return std::accumulate(slots_.begin() + std::ptrdiff_t(from), slots_.begin() + std::ptrdiff_t(to), 0,
                               [](int height, const Slot& slot) { return height + slot.height; });
    };
    const int above = sum(0, first_), height = viewport()->height();
    bar.setPageStep(height);
    bar.setSingleStep(Style::step(4));
    bar.setRange(0, std::max(0, above + sum(first_, slots_.size()) - height));
    bar.setValue(above + clippedTop_);
    position_ = bar.value();
}

QRect TextColumn::boxOf(std::size_t index) const {
    int y = -clippedTop_;
    for (std::size_t i = first_; i < index; ++i) y += slots_[i].height;
    return {0, y, viewport()->width(), slots_[index].height};
}

void TextColumn::scrollContentsBy(int, int) {
    if (isArranging_) return;
    const QScrollBar& bar = *verticalScrollBar();
    const int distance = bar.value() - position_;
    if (distance == 0) return;
    stopAnimation();
    // A short distance is moved by measured heights, so that the text moves exactly as far as the user
    // scrolls. Measuring takes too long for a long one.
    std::abs(distance) < 2 * viewport()->height() ? moveBy(distance) : moveTo(bar.value());
    isAtEnd_ = distance > 0 && bar.value() == bar.maximum();
    position_ = bar.value();
    arrange();
}

/// Moves the text up by this distance, or down if it is negative, by the measured heights of the rows.
void TextColumn::moveBy(int pixels) {
    clippedTop_ += pixels;
    while (clippedTop_ < 0 && first_ > 0) clippedTop_ += measuredHeight(--first_);
    clippedTop_ = std::max(clippedTop_, 0);
    while (first_ + 1 < slots_.size() && clippedTop_ >= measuredHeight(first_))
        clippedTop_ -= measuredHeight(first_++);
}

/// Moves the text to a position of the scroll bar, by the estimated heights of the rows.
void TextColumn::moveTo(int position) {
    for (first_ = 0; first_ + 1 < slots_.size() && position >= slots_[first_].height; ++first_)
        position -= slots_[first_].height;
    clippedTop_ = position;
}

void TextColumn::scrollToEnd(bool isAnimated) {
    stopAnimation();
    isAtEnd_ = true;
    isSelecting_ = false;
    arrange();
    if (!isAnimated || slots_.empty()) return;
    // The animation begins one page before the end, however far away the end is.
    const int pageHeight = viewport()->height();
    auto* animation = new QVariantAnimation(this);
    animation->setDuration(250);
    animation->setEasingCurve(QEasingCurve::OutCubic);
    animation->setStartValue(pageHeight);
    animation->setEndValue(0);
    connect(animation, &QVariantAnimation::valueChanged, this, [this](const QVariant& left) {
        placeFromEnd();
        if (left.toInt() > 0) moveBy(-left.toInt());
        isAtEnd_ = left.toInt() == 0;
        arrange();
    });
    animation_ = animation;
    animation->start(QAbstractAnimation::DeleteWhenStopped);
}

void TextColumn::stopAnimation() {
    if (animation_) animation_->stop();
}

void TextColumn::resizeEvent(QResizeEvent* event) {
    QAbstractScrollArea::resizeEvent(event);
    if (event->size().width() == event->oldSize().width()) return arrange();
    for (std::size_t i = 0; i < slots_.size(); ++i) slots_[i] = {estimatedHeight(i, viewport()->width())};
    laidOutFrom_ = laidOutTo_ = 0;
    arrange();
}

void TextColumn::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::FontChange) restyled();
}

// Drawing

void TextColumn::paintEvent(QPaintEvent* event) {
    QPainter painter(viewport());
    int top = -clippedTop_;
    for (std::size_t i = first_; i < end_; top += slots_[i++].height)
        if (top < event->rect().bottom() + 1 && top + slots_[i].height > event->rect().top())
            paintRow(painter, i, top);
    if (hasFocus() && !focusedLink_ && window()->testAttribute(Qt::WA_KeyboardFocusChange))
        Style::drawBox(painter, viewport()->rect(), Qt::transparent,
                       Style::colour(Style::Colour::accent, 0.5), Style::cornerRadius(), 2);
}

void TextColumn::paintRow(QPainter& painter, std::size_t index, int top) {
    Row& row = laidOut(index);
    if (!row.text) return;
    const QPointF corner(row.margins.left(), top + row.margins.top());
    if (row.drawBackground) row.drawBackground(painter, {corner, row.text->size()});

    QAbstractTextDocumentLayout::PaintContext context;
    context.palette.setColor(QPalette::Text, Style::colour(Style::Colour::text));
    const auto highlight = [&](int from, int to, const QColor& back, const QColor& front) {
        QAbstractTextDocumentLayout::Selection selection;
        selection.format.setBackground(back);
        selection.format.setForeground(front);
        // Highlight each paragraph on its own. In a highlight across paragraphs, their ends would look like
        // letters.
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
        highlight(from.row == index ? from.letter : 0, to.row == index ? to.letter : lastLetter(*row.text),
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
    if (slots_.empty()) return {};
    int top = -clippedTop_;
    std::size_t index = first_;
    for (; index + 1 < end_ && point.y() >= top + slots_[index].height; ++index) top += slots_[index].height;
    const Row& row = laidOut(index);
    if (!row.text) return {index, 0};
    const QPointF inText = point - QPointF(row.margins.left(), top + row.margins.top());
    return {index, row.text->documentLayout()->hitTest(inText, Qt::FuzzyHit)};
}

/// Returns the address of the link at a point of the viewport, or an empty text if there is none.
QString TextColumn::linkAt(const QPoint& point) {
    int top = -clippedTop_;
    for (std::size_t i = first_; i < end_; top += slots_[i++].height) {
        if (point.y() >= top + slots_[i].height || !slots_[i].laidOut || !slots_[i].laidOut->text) continue;
        const Row& row = *slots_[i].laidOut;
        return row.text->documentLayout()->anchorAt(point -
                                                    QPointF(row.margins.left(), top + row.margins.top()));
    }
    return {};
}

void TextColumn::select(const TextPosition& anchor, const TextPosition& cursor) {
    anchor_ = anchor;
    cursor_ = cursor;
    viewport()->update();
}

void TextColumn::selectAll() {
    if (slots_.empty()) return;
    const std::size_t last = slots_.size() - 1;
    const Row& row = laidOut(last);
    select({}, {last, row.text ? lastLetter(*row.text) : 0});
}

QString TextColumn::selectedText() const {
    const auto [from, to] = std::minmax(anchor_, cursor_);
    QString text;
    if (from == to) return text;
    for (std::size_t i = from.row; i <= to.row; ++i) {
        const Row row = this->row(i);
        if (!row.text) continue;
        const int start = i == from.row ? from.letter : 0, end = lastLetter(*row.text);
        const int stop = i == to.row ? std::min(to.letter, end) : end;
        if (!text.isEmpty()) text += row.separator;
        text += !row.copied.isEmpty() && start == 0 && stop == end
                    ? row.copied
                    : between(*row.text, start, stop).selectedText().replace(QChar::ParagraphSeparator, '\n');
    }
    return text.replace(QChar::LineSeparator, '\n').replace(QChar::Nbsp, ' ');
}

QString TextColumn::spoken(std::size_t index) const {
    const Row row = this->row(index);
    return row.text ? row.text->toPlainText() : QString();
}

QWidget* TextColumn::widgetOf(std::size_t index) const { return row(index).text ? nullptr : widget(index); }

void TextColumn::copy() const {
    if (const QString text = selectedText(); !text.isEmpty()) QApplication::clipboard()->setText(text);
}

/// Selects the word or paragraph at this point. `unit` is a QTextCursor::SelectionType.
void TextColumn::selectUnit(int unit, const QPoint& point) {
    const TextPosition place = positionAt(point);
    if (slots_.empty() || !slots_[place.row].laidOut->text) return;
    QTextCursor cursor(slots_[place.row].laidOut->text.get());
    cursor.setPosition(place.letter);
    cursor.select(QTextCursor::SelectionType(unit));
    select({place.row, cursor.selectionStart()}, {place.row, cursor.selectionEnd()});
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
    const TextPosition place = positionAt(event->pos());
    isSelecting_ = true;
    wasAtEnd_ = isAtEnd_;
    select(event->modifiers() & Qt::ShiftModifier ? anchor_ : place, place);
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
        if (wasAtEnd_ && !isAtEnd_) scrollToEnd(); // after a mere click, new rows stay visible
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
    const auto* question = static_cast<QHelpEvent*>(event);
    const QString address = linkAt(question->pos());
    // The tooltip has one line. If the address is too long, its beginning is shown, which says whose it is.
    const QString line =
        QFontMetrics(QToolTip::font()).elidedText(address, Qt::ElideRight, viewport()->width());
    QToolTip::showText(question->globalPos(),
                       address.isEmpty() ? QString()
                                         : "<p style='white-space:pre'>" + line.toHtmlEscaped() + "</p>",
                       viewport());
    return true;
}

void TextColumn::contextMenuEvent(QContextMenuEvent* event) {
    QMenu menu(this);
    menu.addAction(plainForButton(L::copy()), QKeySequence::Copy, this, [this] { copy(); })
        ->setEnabled(anchor_ != cursor_);
    menu.addAction(plainForButton(L::selectAll()), QKeySequence::SelectAll, this, [this] { selectAll(); })
        ->setEnabled(!slots_.empty());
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
    for (std::size_t i = first_; i < end_; ++i) {
        const Row& row = laidOut(i);
        if (!row.text) continue;
        for (QTextBlock block = row.text->begin(); block.isValid(); block = block.next())
            for (auto part = block.begin(); !part.atEnd(); ++part) {
                const QTextFragment fragment = part.fragment();
                const QString address = fragment.charFormat().anchorHref();
                if (address.isEmpty()) continue;
                const int from = fragment.position(), to = from + fragment.length();
                if (!links.empty() && links.back() == Link{i, links.back().from, from, address})
                    links.back().to = to; // the same link goes on in another style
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
