#include "Lavena/Window/MainWindow.h"

#include "Lavena/Controls/Style.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Setup/SetupView.h"
#include "Lavena/Window/Banners.h"
#include "Lavena/Window/ChatView.h"
#include "Lavena/Window/Menus.h"
#include "Lavena/Window/Onboarding.h"
#include "Lavena/Window/RecordButton.h"
#include "Lavena/Window/Sidebar.h"
#include "Lavena/Window/TranscriptView.h"

#include <QHBoxLayout>
#include <QMenuBar>
#include <QPainter>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QShowEvent>
#include <QSplitter>
#include <QStackedWidget>
#include <QVBoxLayout>

#include <algorithm>

namespace lavena {

using Style::step;

namespace {

/// A part of the window with its own background colour, and perhaps a hairline at its lower edge.
class FilledWidget : public QWidget {
public:
    explicit FilledWidget(Style::Colour colour, bool hasLine = false) : colour_(colour), hasLine_(hasLine) {}

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), Style::colour(colour_));
        if (hasLine_) painter.fillRect(0, height() - 1, width(), 1, Style::colour(Style::Colour::hairline));
    }

private:
    const Style::Colour colour_;
    const bool hasLine_;
};

QSplitter* makeSplitter(std::initializer_list<QWidget*> parts) {
    auto* splitter = new QSplitter;
    splitter->setHandleWidth(1);
    splitter->setChildrenCollapsible(false);
    for (QWidget* part : parts) splitter->addWidget(part);
    return splitter;
}

/// Shows the questions of the first run in the middle of the window, and darkens everything behind them.
class Overlay : public QWidget {
public:
    Overlay(QWidget* window, QWidget* content)
        : QWidget(window), content_(content), area_(new QScrollArea(this)) {
        area_->setFrameShape(QFrame::NoFrame);
        area_->setFocusPolicy(Qt::NoFocus);
        area_->setWidget(content);
        area_->viewport()->setAutoFillBackground(false);
        content->setAutoFillBackground(false);
    }

protected:
    void resizeEvent(QResizeEvent*) override {
        const int content = std::min(std::max(step(109), content_->minimumSizeHint().width()), width());
        content_->setFixedSize(content, content_->heightForWidth(content));
        QRect place(0, 0, content, std::min(content_->height(), height()));
        if (content_->height() > height())
            place.setWidth(content + area_->verticalScrollBar()->sizeHint().width());
        place.moveCenter(rect().center());
        area_->setGeometry(place);
    }
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), QColor(0, 0, 0, Style::isDark() ? 120 : 70));
    }

private:
    QWidget* content_;
    QScrollArea* area_;
};

} // namespace

struct MainWindow::Parts {
    explicit Parts(AppModel& appModel) : model(appModel) {}

    AppModel& model;
    QStackedWidget* detail = nullptr;
    QWidget* meeting = nullptr;
    SetupView* setup = nullptr;
    QWidget* below = nullptr;   ///< everything below the top line
    Overlay* overlay = nullptr; ///< holds the questions of the first run while they are open
    RecordButton* record = nullptr;
    Sidebar* meetings = nullptr;
};

MainWindow::MainWindow(AppModel& model) : parts_(std::make_unique<Parts>(model)) {
    Parts& parts = *parts_;
    setWindowTitle("Lavena");
    auto* top = new FilledWidget(Style::Colour::sidebar, true);
    auto* line = new QHBoxLayout(top);
    line->setContentsMargins(step(1.75), step(1.5), step(2.5), step(1.5) + 1);
    line->addWidget(makeMenus(model, this), 0, Qt::AlignVCenter);
    line->addStretch();
    line->addWidget(parts.record = new RecordButton(model));
    auto* record = new QShortcut(QKeySequence("Ctrl+Shift+R"), this);
    record->setAutoRepeat(false); // held down, the keys would start a recording and stop it again
    connect(record, &QShortcut::activated, this, [&parts] {
        if (parts.record->isEnabled()) parts.record->press();
    });

    auto* transcript = new TranscriptView(model);
    auto* chat = new ChatView(model);
    auto* meeting = makeSplitter({transcript, chat});
    parts.meeting = meeting;

    parts.detail = new QStackedWidget;
    parts.detail->addWidget(parts.meeting);
    parts.detail->addWidget(parts.setup = new SetupView(model));
    auto* right = new FilledWidget(Style::Colour::surface);
    auto* column = new QVBoxLayout(right);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(new RecordingBanner(model));
    column->addWidget(new MessageBanner(model));
    column->addWidget(parts.detail, 1);

    auto* left = new FilledWidget(Style::Colour::sidebar);
    auto* meetings = new QVBoxLayout(left);
    meetings->setContentsMargins({});
    meetings->addWidget(parts.meetings = new Sidebar(model));
    auto* sidebarSplitter = makeSplitter({left, right});
    sidebarSplitter->setStretchFactor(1, 1);
    parts.below = sidebarSplitter;

    auto* all = new QVBoxLayout(this);
    all->setContentsMargins({});
    all->setSpacing(0);
    all->addWidget(top);
    all->addWidget(parts.below, 1);

    chooseSize();
    const int side = left->sizeHint().width(), rest = width() - side;
    sidebarSplitter->setSizes({side, rest});
    meeting->setSizes({rest * 52 / 100, rest * 48 / 100});

    parts.meetings->setFocus(); // otherwise the record button would have it
    model.addObserver(*this);
    changed(Changes::all());
}

/// Sets the first size of the window and its minimum size, usually 1120 by 720 and 960 by 580 pixels. With
/// large letters, both are larger. On a small screen, the parts of the window get less room than they want.
void MainWindow::chooseSize() {
    const QSize wantedMinimum = QSize(960, 580).expandedTo({layout()->minimumSize().width(), step(121)});
    // Leave room for the title bar, whose height is unknown, and on Wayland for the panel.
    const QSize available = screen()->availableSize() - QSize(0, step(16));
    // These factors turn 960 by 580 into 1120 by 720.
    const QSize first =
        QSize(wantedMinimum.width() * 7 / 6, wantedMinimum.height() * 36 / 29).boundedTo(available);
    // Returns the wanted minimum. On a small screen, the window may start no larger than that: then returns a
    // little less than its first size, so that the user can still make it smaller.
    const auto below = [](int size, int wanted) { return wanted < size ? wanted : size * 15 / 16; };
    setMinimumSize(below(first.width(), wantedMinimum.width()),
                   below(first.height(), wantedMinimum.height()));
    resize(first);
}

MainWindow::~MainWindow() { parts_->model.removeObserver(*this); }

/// Qt calls this for the Tab key, but also when the focused control disappears or is disabled. In the second
/// case, the record button must not get the focus: the next key could start or stop a recording.
bool MainWindow::focusNextPrevChild(bool isNext) {
    const QWidget* before = focusWidget();
    const bool isTabKey = before && before->isVisible() && before->isEnabled();
    const bool hasMoved = QWidget::focusNextPrevChild(isNext);
    if (!isTabKey && focusWidget() && parts_->record->isAncestorOf(focusWidget()))
        parts_->meetings->setFocus();
    return hasMoved;
}

/// When the window becomes active again, the control that had the focus may be gone. Qt would then focus the
/// first control of the window, so the list of meetings gets the focus instead.
void MainWindow::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() != QEvent::ActivationChange || !isActiveWindow()) return;
    if (const QWidget* last = focusWidget(); !last || !last->isVisible()) parts_->meetings->setFocus();
}

void MainWindow::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    if (!event->spontaneous()) parts_->model.refreshReadiness();
}

void MainWindow::changed(Changes changes) {
    Parts& parts = *parts_;
    const AppState& state = parts.model.state();
    if (changes.has(Change::selection)) {
        const bool showsMeeting = state.selection && state.selection->meeting;
        QWidget* page = showsMeeting ? parts.meeting : parts.setup;
        // If the focus is on the old page, move it to the list. Otherwise, Qt would move it to the first
        // button of the new page.
        if (page != parts.detail->currentWidget() && parts.detail->isAncestorOf(focusWidget()))
            parts.meetings->setFocus();
        parts.detail->setCurrentWidget(page);
    }
    if (changes.has(Change::onboarding) && state.showOnboarding == !parts.overlay) {
        delete std::exchange(parts.overlay,
                             state.showOnboarding ? new Overlay(this, new Onboarding(parts.model)) : nullptr);
        parts.below->setEnabled(!parts.overlay);
        parts.record->setEnabled(!parts.overlay);
        if (parts.overlay) {
            parts.overlay->setGeometry(parts.below->geometry());
            parts.overlay->show();
        } else {
            parts.meetings->setFocus();
        }
    }
}

void MainWindow::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    layout()->activate();
    if (parts_->overlay) parts_->overlay->setGeometry(parts_->below->geometry());
}

} // namespace lavena
