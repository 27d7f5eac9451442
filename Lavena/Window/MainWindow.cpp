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

using Style::layoutUnits;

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
        const int usualWidth = layoutUnits(109); // about 520 pixels, or more with large letters
        const int wantedWidth = std::max(usualWidth, content_->minimumSizeHint().width());
        const int contentWidth = std::min(wantedWidth, width());
        content_->setFixedSize(contentWidth, content_->heightForWidth(contentWidth));
        QRect box(0, 0, contentWidth, std::min(content_->height(), height()));
        if (content_->height() > height())
            box.setWidth(contentWidth + area_->verticalScrollBar()->sizeHint().width());
        box.moveCenter(rect().center());
        area_->setGeometry(box);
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
    QStackedWidget* pages = nullptr; ///< `meeting` and `setup`, of which one is shown
    QWidget* meeting = nullptr;
    SetupView* setup = nullptr;
    QWidget* belowTopLine = nullptr; ///< the sidebar and the pages
    Overlay* overlay = nullptr;      ///< the questions of the first run; null unless they are open
    RecordButton* recordButton = nullptr;
    Sidebar* sidebar = nullptr;
};

MainWindow::MainWindow(AppModel& model) : parts_(std::make_unique<Parts>(model)) {
    Parts& parts = *parts_;
    setWindowTitle("Lavena");
    auto* top = new FilledWidget(Style::Colour::sidebar, /*hasLine=*/true);
    auto* line = new QHBoxLayout(top);
    const int hairline = 1; // at the lower edge of `top`
    line->setContentsMargins(layoutUnits(1.75), layoutUnits(1.5), layoutUnits(2.5),
                             layoutUnits(1.5) + hairline);
    line->addWidget(makeMenus(model, this), 0, Qt::AlignVCenter);
    line->addStretch();
    line->addWidget(parts.recordButton = new RecordButton(model));
    auto* shortcut = new QShortcut(QKeySequence("Ctrl+Shift+R"), this);
    shortcut->setAutoRepeat(false); // held down, the keys would start a recording and stop it again
    connect(shortcut, &QShortcut::activated, this, [&parts] {
        if (parts.recordButton->isEnabled()) parts.recordButton->press();
    });

    auto* transcript = new TranscriptView(model);
    auto* chat = new ChatView(model);
    auto* meetingSplitter = makeSplitter({transcript, chat});
    parts.meeting = meetingSplitter;

    parts.pages = new QStackedWidget;
    parts.pages->addWidget(parts.meeting);
    parts.pages->addWidget(parts.setup = new SetupView(model));
    auto* right = new FilledWidget(Style::Colour::surface);
    auto* column = new QVBoxLayout(right);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(new RecordingBanner(model));
    column->addWidget(new MessageBanner(model));
    column->addWidget(parts.pages, 1);

    auto* left = new FilledWidget(Style::Colour::sidebar);
    auto* leftColumn = new QVBoxLayout(left);
    leftColumn->setContentsMargins({});
    leftColumn->addWidget(parts.sidebar = new Sidebar(model));
    auto* sidebarSplitter = makeSplitter({left, right});
    sidebarSplitter->setStretchFactor(1, 1);
    parts.belowTopLine = sidebarSplitter;

    auto* all = new QVBoxLayout(this);
    all->setContentsMargins({});
    all->setSpacing(0);
    all->addWidget(top);
    all->addWidget(parts.belowTopLine, 1);

    chooseSize();
    const int sidebarWidth = left->sizeHint().width(), pageWidth = width() - sidebarWidth;
    sidebarSplitter->setSizes({sidebarWidth, pageWidth});
    // The transcript gets a little more room than the chat.
    meetingSplitter->setSizes({pageWidth * 52 / 100, pageWidth * 48 / 100});

    parts.sidebar->setFocus(); // otherwise the record button would have it
    model.addObserver(*this);
    changed(Changes::all());
}

/// Sets the first size of the window and its minimum size, usually 1120 by 720 and 960 by 580 pixels. With
/// large letters, both are larger. On a small screen, the parts of the window get less room than they want.
void MainWindow::chooseSize() {
    const int heightOfThirtyLines = layoutUnits(121); // more than 580 pixels only with large letters
    const QSize wantedMinimum =
        QSize(960, 580).expandedTo({layout()->minimumSize().width(), heightOfThirtyLines});
    // Leave room for the title bar, whose height is unknown, and on Wayland for the taskbar.
    const QSize available = screen()->availableSize() - QSize(0, layoutUnits(16));
    // These factors turn 960 by 580 into 1120 by 720.
    const QSize first =
        QSize(wantedMinimum.width() * 7 / 6, wantedMinimum.height() * 36 / 29).boundedTo(available);
    // On a small screen, the first size can be the wanted minimum or even less. The minimum is then a little
    // less than the first size, so that the user can still make the window smaller.
    const auto minimum = [](int firstSize, int wanted) {
        return wanted < firstSize ? wanted : firstSize * 15 / 16;
    };
    setMinimumSize(minimum(first.width(), wantedMinimum.width()),
                   minimum(first.height(), wantedMinimum.height()));
    resize(first);
}

MainWindow::~MainWindow() { parts_->model.removeObserver(*this); }

/// Qt calls this for the Tab key, but also when the focused control disappears or is disabled. In the second
/// case, the record button must not get the focus: the next key could start or stop a recording.
bool MainWindow::focusNextPrevChild(bool isNext) {
    const QWidget* before = focusWidget();
    const bool isTabKey = before && before->isVisible() && before->isEnabled();
    const bool hasMoved = QWidget::focusNextPrevChild(isNext);
    if (!isTabKey && focusWidget() && parts_->recordButton->isAncestorOf(focusWidget()))
        parts_->sidebar->setFocus();
    return hasMoved;
}

/// When the window becomes active again, the control that had the focus may be gone. Qt would then focus the
/// first control of the window, so the list of meetings gets the focus instead.
void MainWindow::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() != QEvent::ActivationChange || !isActiveWindow()) return;
    if (const QWidget* last = focusWidget(); !last || !last->isVisible()) parts_->sidebar->setFocus();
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
        if (page != parts.pages->currentWidget() && parts.pages->isAncestorOf(focusWidget()))
            parts.sidebar->setFocus();
        parts.pages->setCurrentWidget(page);
    }
    const bool hasOverlay = parts.overlay != nullptr;
    if (changes.has(Change::onboarding) && state.showOnboarding != hasOverlay) {
        if (hasOverlay)
            delete std::exchange(parts.overlay, nullptr);
        else
            parts.overlay = new Overlay(this, new Onboarding(parts.model));
        parts.belowTopLine->setEnabled(!parts.overlay);
        parts.recordButton->setEnabled(!parts.overlay);
        if (parts.overlay) {
            parts.overlay->setGeometry(parts.belowTopLine->geometry());
            parts.overlay->show();
        } else {
            parts.sidebar->setFocus();
        }
    }
}

void MainWindow::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    layout()->activate(); // otherwise, `belowTopLine` would still have its old size
    if (parts_->overlay) parts_->overlay->setGeometry(parts_->belowTopLine->geometry());
}

} // namespace lavena
