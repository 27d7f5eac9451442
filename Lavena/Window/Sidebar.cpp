#include "Lavena/Window/Sidebar.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Spinner.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/MeetingActions.h"

#include <QAbstractListModel>
#include <QApplication>
#include <QContextMenuEvent>
#include <QHelpEvent>
#include <QMenu>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QToolTip>

#include <algorithm>
#include <cmath>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

namespace {

bool isPreparing(const AppState& state) {
    return state.modelStatus.kind == ModelStatus::Case::downloading ||
           state.modelStatus.kind == ModelStatus::Case::loading;
}

std::string captionOf(platform::Date start, std::int64_t utterances) {
    return L::shortDate(start) + " · " + L::segmentsCount(utterances);
}

} // namespace

/// The rows of the list: the setup page, a heading, and the meetings. If there are no meetings, a row says
/// so.
class Sidebar::Rows : public QAbstractListModel {
public:
    enum Kind { setup, heading, noMeetings, meeting };
    static constexpr int firstMeeting = 2; ///< row of the newest meeting

    explicit Rows(AppModel& model) : model_(model) { reload(); }

    /// Reads the meetings from the model. Returns whether the rows now show other meetings than before.
    bool reload() {
        const auto& meetings = model_.state().meetings;
        const bool areSame = std::ranges::equal(meetings, meetings_, {}, &Meeting::id, &Meeting::id);
        if (!areSame) beginResetModel();
        meetings_ = meetings;
        if (!areSame) endResetModel();
        return !areSame;
    }
    Kind kind(int row) const {
        return row == 0 ? setup : row == 1 ? heading : meetings_.empty() ? noMeetings : meeting;
    }
    const Meeting& meetingAt(int row) const { return meetings_[std::size_t(row - firstMeeting)]; }
    /// Returns -1 if the item isn't in the list.
    int rowOf(const SidebarItem& item) const {
        if (item.isSetup()) return 0;
        const auto found = std::ranges::find(meetings_, *item.meeting, &Meeting::id);
        return found == meetings_.end() ? -1 : firstMeeting + int(found - meetings_.begin());
    }
    SidebarItem item(int row) const {
        return row == 0 ? SidebarItem::setup() : SidebarItem{meetingAt(row).id};
    }

    /// Returns whether the row's meeting is being recorded or still transcribed.
    bool isLive(int row) const { return model_.state().recording.isProcessing(meetingAt(row).id); }
    std::string title(int row) const {
        switch (kind(row)) {
        case setup:
            return L::setup();
        case heading:
            return L::meetings();
        case noMeetings:
            return L::noMeetings();
        case meeting:
            break;
        }
        return meetingAt(row).title;
    }
    std::string caption(int row) const {
        if (model_.state().recording.finishing.contains(meetingAt(row).id)) return L::stopping();
        if (isLive(row)) return L::meetingInProgress();
        const auto& counts = model_.state().segmentCounts;
        const auto count = counts.find(meetingAt(row).id);
        if (count == counts.end()) return L::shortDate(meetingAt(row).startedAt);
        return captionOf(meetingAt(row).startedAt, count->second);
    }

    int rowCount(const QModelIndex& parent) const override {
        if (parent.isValid()) return 0;
        return firstMeeting + (meetings_.empty() ? 1 : int(meetings_.size())); // 1 for the row "no meetings"
    }
    Qt::ItemFlags flags(const QModelIndex& index) const override {
        const Kind kind = this->kind(index.row());
        return kind == setup || kind == meeting ? Qt::ItemIsEnabled | Qt::ItemIsSelectable : Qt::NoItemFlags;
    }
    QVariant data(const QModelIndex& index, int role) const override {
        const int row = index.row();
        if (role == Qt::DisplayRole) return toQString(title(row));
        if (role != Qt::AccessibleTextRole) return {};
        if (kind(row) == setup && model_.needsSetup()) return toQString(L::setupNeedsAttention());
        return kind(row) == meeting ? toQString(title(row) + ", " + caption(row)) : toQString(title(row));
    }

private:
    AppModel& model_;
    std::vector<Meeting> meetings_;
};

class Sidebar::RowDelegate : public QStyledItemDelegate {
public:
    RowDelegate(AppModel& model, const Rows& rows) : model_(model), rows_(rows) {}

    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex& index) const override {
        switch (rows_.kind(index.row())) {
        case Rows::setup:
            return {0, layoutUnits(7.75)};
        case Rows::heading:
            return {0, layoutUnits(8)};
        default:
            return {0, layoutUnits(11.25)};
        }
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        const int row = index.row();
        const bool isSelected = option.state & QStyle::State_Selected;
        const QRectF box = frame(option), inside = content(option);
        if (isSelected)
            Style::drawBox(*painter, box, Style::colour(Colour::accent, 0.12));
        else if (option.state & QStyle::State_MouseOver && option.state & QStyle::State_Enabled)
            Style::drawBox(*painter, box, Style::colour(Colour::text, 0.04));
        if (option.state & QStyle::State_HasFocus &&
            option.widget->window()->testAttribute(Qt::WA_KeyboardFocusChange))
            Style::drawBox(*painter, box, Qt::transparent, Style::colour(Colour::accent),
                           Style::cornerRadius(), 2);

        const QFont title = titleFont(isSelected);
        switch (rows_.kind(row)) {
        case Rows::setup:
            drawSetup(*painter, inside, title);
            break;
        case Rows::heading:
            drawText(*painter, inside.adjusted(0, layoutUnits(1.75), 0, 0),
                     Style::font(Style::TextSize::caption, QFont::DemiBold), Colour::secondaryText,
                     rows_.title(row));
            break;
        case Rows::noMeetings:
            drawText(*painter, inside, title, Colour::secondaryText, rows_.title(row));
            break;
        case Rows::meeting:
            drawMeeting(*painter, inside, title, row);
            break;
        }
    }

    /// Shows a tooltip only for a title that is cut off.
    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                   const QModelIndex& index) override {
        // The pointer may be below the last row.
        if (event->type() != QEvent::ToolTip || !index.isValid() || rows_.kind(index.row()) != Rows::meeting)
            return false;
        const std::string title = rows_.title(index.row());
        const QFontMetricsF metrics(titleFont(view->selectionModel()->isSelected(index)));
        const double room = content(option).width() - dotWidth(index.row());
        const bool isCut = metrics.horizontalAdvance(toQString(title).simplified()) > room;
        QToolTip::showText(event->globalPos(), isCut ? toHtml(title) : QString(), view->viewport(),
                           option.rect);
        return true;
    }

    /// Returns the width at which the second line of a meeting is never cut off. It is measured with a
    /// thousand utterances and a date and time of many digits, in every month, because the names of the
    /// months differ in length.
    static int leastWidth() {
        double widest = 0;
        for (int month = 1; month <= 12; ++month) {
            const auto date = platform::calendar::fromLocal({2028, month, 28, 22, 58});
            const QString line = toQString(captionOf(date, 1000));
            widest = std::max(widest, QFontMetricsF(Style::caption()).horizontalAdvance(line));
        }
        return widthAround(widest);
    }
    /// Returns the width at which the usual title of a selected meeting fits while it is being recorded. The
    /// title has the date in digits, so every month is equally long.
    static int widthDuringRecording() {
        const QString title =
            toQString(L::meetingTitle(platform::calendar::fromLocal({2028, 12, 28, 22, 58})));
        const QFontMetricsF metrics(titleFont(/*isSelected=*/true));
        return widthAround(dot() + metrics.horizontalAdvance(title));
    }

private:
    /// Returns how wide the list must be for a text of this width. Includes a scroll bar.
    static int widthAround(double textWidth) {
        const int scrollBar = QApplication::style()->pixelMetric(QStyle::PM_ScrollBarExtent);
        return int(std::ceil(textWidth)) + margin() + 2 * inset() + std::max(scrollBar, margin());
    }
    static int margin() { return layoutUnits(1.75); } ///< from the edge of the list to the box of a row
    static int inset() { return layoutUnits(2); }     ///< from the edge of that box to the texts
    static QRectF frame(const QStyleOptionViewItem& option) {
        // Beside a scroll bar, no margin is needed.
        const bool hasScrollBar = option.widget->width() > option.rect.width();
        return QRectF(option.rect).adjusted(margin(), 1, hasScrollBar ? 0 : -margin(), -1);
    }
    static QRectF content(const QStyleOptionViewItem& option) {
        return frame(option).adjusted(inset(), 0, -inset(), 0);
    }
    static QFont titleFont(bool isSelected) {
        return Style::font(Style::TextSize::body, isSelected ? QFont::DemiBold : QFont::Normal);
    }
    /// Returns how much of the title's width the red dot takes up. Only a meeting being recorded or
    /// transcribed has one.
    int dotWidth(int row) const { return rows_.isLive(row) ? dot() : 0; }
    static int dot() { return Style::symbolSize() + 1; }

    static void drawText(QPainter& painter, const QRectF& box, const QFont& font, Colour colour,
                         std::string_view text, Qt::TextElideMode elide = Qt::ElideMiddle) {
        painter.setFont(font);
        painter.setPen(Style::colour(colour));
        const QString whole = toQString(text).simplified();
        painter.drawText(box, lineFlags(whole), QFontMetricsF(font).elidedText(whole, elide, box.width()));
    }

    void drawSetup(QPainter& painter, QRectF box, const QFont& font) const {
        const double side = Style::symbolSize();
        const bool needsSetup = model_.needsSetup();
        drawSymbol(painter, {box.left(), box.top(), side, box.height()},
                   needsSetup ? Symbol::exclamationTriangle : Symbol::gear,
                   Style::colour(needsSetup ? Colour::warning : Colour::text));
        if (isPreparing(model_.state())) {
            Spinner::draw(painter, {box.right() - side, box.center().y() - side / 2, side, side});
            box.setRight(box.right() - side - layoutUnits(1));
        }
        drawText(painter, box.adjusted(side + layoutUnits(1.5), 0, 0, 0), font, Colour::text, L::setup());
    }

    void drawMeeting(QPainter& painter, const QRectF& box, const QFont& font, int row) const {
        const double titleHeight = QFontMetricsF(font).height();
        const double captionHeight = QFontMetricsF(Style::caption()).height();
        const double top = box.center().y() - (titleHeight + captionHeight + layoutUnits(0.5)) / 2;
        QRectF title(box.left(), top, box.width(), titleHeight);
        if (rows_.isLive(row)) {
            const double side = Style::symbolSize();
            // The red dot begins 3 pixels inside its symbol. This aligns it with the text below.
            drawSymbol(painter, {title.left() - 3, title.top(), side, titleHeight},
                       Symbol::recordCircleFilled, Style::colour(Colour::recording));
        }
        title.setLeft(title.left() + dotWidth(row));
        drawText(painter, title, font, Colour::text, rows_.title(row));
        drawText(painter, {box.left(), top + titleHeight + layoutUnits(0.5), box.width(), captionHeight},
                 Style::caption(), Colour::secondaryText, rows_.caption(row), Qt::ElideRight);
    }

    AppModel& model_;
    const Rows& rows_;
};

Sidebar::Sidebar(AppModel& model)
    : View(model),
      rows_(std::make_unique<Rows>(model)),
      delegate_(std::make_unique<RowDelegate>(model, *rows_)) {
    setModel(rows_.get());
    setItemDelegate(delegate_.get());
    setFrameShape(NoFrame);
    setAccessibleName(toQString(L::meetings()));
    setMouseTracking(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    setViewportMargins(0, layoutUnits(2), 0, 0);
    viewport()->setAutoFillBackground(false);
    // Listen to the selection, not to the current row: screen readers select a row without making it the
    // current one.
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this, [this](const auto& selected) {
        if (!isUpdatingRows_ && !selected.isEmpty()) model_.setSelection(rows_->item(selected.first().top()));
    });
    changed(Changes::all());
}

Sidebar::~Sidebar() { setModel(nullptr); }

void Sidebar::changed(Changes changes) {
    isUpdatingRows_ = true;
    if (changes.has(Change::meetings)) {
        const int scrolled = verticalScrollBar()->value();
        if (rows_->reload()) verticalScrollBar()->setValue(scrolled);
    }
    if (changes.has(Change::meetings | Change::selection)) showSelection();
    isUpdatingRows_ = false;
    // Change::counts needs no repainting. The number of utterances is shown only once the meeting is over,
    // and then Change::meetings is reported, too.
    if (changes.has(Change::meetings | Change::readiness) || state().recording != shownRecording_)
        viewport()->update();
    shownRecording_ = state().recording;
    if (!isPreparing(state()))
        spinnerTimer_.stop();
    else if (!spinnerTimer_.isActive())
        spinnerTimer_.start(Spinner::interval, this);
}

void Sidebar::showSelection() {
    const int row = state().selection ? rows_->rowOf(*state().selection) : -1;
    if (row < 0) return selectionModel()->clear();
    setCurrentIndex(rows_->index(row));
}

QSize Sidebar::minimumSizeHint() const {
    return {delegate_->leastWidth(), QListView::minimumSizeHint().height()};
}
QSize Sidebar::sizeHint() const {
    return {std::max(delegate_->leastWidth(), delegate_->widthDuringRecording()),
            QListView::sizeHint().height()};
}

void Sidebar::contextMenuEvent(QContextMenuEvent* event) {
    const QModelIndex index =
        event->reason() == QContextMenuEvent::Keyboard ? currentIndex() : indexAt(event->pos());
    if (!index.isValid() || rows_->kind(index.row()) != Rows::meeting) return;
    QMenu menu(this);
    MeetingActions::addTo(menu, model_, rows_->meetingAt(index.row()), this);
    menu.exec(event->globalPos());
}

void Sidebar::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_Delete) return QListView::keyPressEvent(event);
    if (const QModelIndex index = currentIndex();
        index.isValid() && rows_->kind(index.row()) == Rows::meeting)
        MeetingActions::askToDelete(model_, Meeting(rows_->meetingAt(index.row())), this);
}

/// A click with the Ctrl key would deselect the row, although the window still shows its meeting. This
/// prevents that.
QItemSelectionModel::SelectionFlags Sidebar::selectionCommand(const QModelIndex& index,
                                                              const QEvent* event) const {
    const auto command = QListView::selectionCommand(index, event);
    return command & QItemSelectionModel::Deselect ? QItemSelectionModel::NoUpdate : command;
}

void Sidebar::timerEvent(QTimerEvent* event) {
    if (event->timerId() != spinnerTimer_.timerId()) return QListView::timerEvent(event);
    update(rows_->index(0)); // the row of the setup page, which shows the spinner
}

} // namespace lavena
