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

/// Dims what is behind it, and shows the questions of the first run in the middle.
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
    Overlay* overlay = nullptr; ///< with the questions of the first run, while they are open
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
    record->setAutoRepeat(false); // held down, it would stop the recording that it has started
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
    auto* halves = makeSplitter({left, right});
    halves->setStretchFactor(1, 1);
    parts.below = halves;

    auto* all = new QVBoxLayout(this);
    all->setContentsMargins({});
    all->setSpacing(0);
    all->addWidget(top);
    all->addWidget(parts.below, 1);

    chooseSize();
    const int side = left->sizeHint().width(), rest = width() - side;
    halves->setSizes({side, rest});
    meeting->setSizes({rest * 52 / 100, rest * 48 / 100});

    parts.meetings->setFocus(); // not the button that starts a recording
    model.addObserver(*this);
    changed(Changes::all());
}

/// At least as wide as its parts want to be. On a small screen, they shrink with the window.
void MainWindow::chooseSize() {
    const QSize least = QSize(960, 580).expandedTo({layout()->minimumSize().width(), step(121)});
    // The height of the title bar is unknown, and on Wayland also that of the panel.
    const QSize room = screen()->availableSize() - QSize(0, step(16));
    const QSize first = QSize(least.width() * 7 / 6, least.height() * 36 / 29).boundedTo(room);
    const auto below = [](int size, int wanted) { return wanted < size ? wanted : size * 15 / 16; };
    setMinimumSize(below(first.width(), least.width()), below(first.height(), least.height()));
    resize(first);
}

MainWindow::~MainWindow() { parts_->model.removeObserver(*this); }

/// If a control disappears or is disabled, Qt focuses the next one. That must not be the record button.
bool MainWindow::focusNextPrevChild(bool isNext) {
    const QWidget* before = focusWidget();
    const bool isTabKey = before && before->isVisible() && before->isEnabled();
    const bool hasMoved = QWidget::focusNextPrevChild(isNext);
    if (!isTabKey && focusWidget() && parts_->record->isAncestorOf(focusWidget()))
        parts_->meetings->setFocus();
    return hasMoved;
}

/// If the focused control disappeared while the window was inactive, Qt would focus the first one now.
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
        // Qt would focus the first button of the new page.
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
