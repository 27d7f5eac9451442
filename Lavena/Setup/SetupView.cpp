#include "Lavena/Setup/SetupView.h"

#include "Lavena/Controls/SegmentedPicker.h"
#include "Lavena/Setup/Panes.h"
#include "Lavena/Texts/L.h"

#include <QFrame>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QPainter>
#include <QScrollArea>
#include <QShowEvent>
#include <QStackedWidget>
#include <QTimer>
#include <QVBoxLayout>

#include <array>
#include <utility>
#include <vector>

namespace lavena {

using Style::layoutUnits;

namespace {

class Hairline : public QWidget {
public:
    Hairline() { setFixedHeight(1); }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter(this).fillRect(rect(), Style::colour(Style::Colour::hairline));
    }
};

template<class SomePane>
Pane* make(AppModel& model) {
    return new SomePane(model);
}

SegmentedPicker* makePicker(AppModel& model) {
    std::vector<std::string> titles;
    for (const PaneChoice& choice : paneChoices) titles.push_back(choice.title());
    return new SegmentedPicker(titles, [&](std::size_t index) { model.setSetupPane(SetupPane(index)); });
}

} // namespace

constexpr std::array<PaneChoice, std::size_t(SetupPane::count)> paneChoices{{
    {"general", L::generalPane, make<GeneralPane>},
    {"recording", L::recordingPane, make<RecordingPane>},
    {"assistant", L::assistantPane, make<AssistantPane>},
    {"files", L::filesPane, make<FilesPane>},
}};

struct SetupView::Parts {
    explicit Parts(AppModel& appModel) : model(appModel), picker(makePicker(appModel)) {}

    AppModel& model;
    SegmentedPicker* picker;
    QStackedWidget* panes = new QStackedWidget;
    std::array<QScrollArea*, paneChoices.size()> createdPanes{}; ///< null until the user opens the pane
};

SetupView::SetupView(AppModel& model) : parts_(std::make_unique<Parts>(model)) {
    Parts& parts = *parts_;
    auto* line = new QHBoxLayout;
    line->setContentsMargins(layoutUnits(4), layoutUnits(2), layoutUnits(4), layoutUnits(2));
    parts.picker->setMaximumWidth(layoutUnits(130)); // nearly as wide as the panes below
    parts.picker->setAccessibleName(toQString(L::setup()));
    line->addWidget(parts.picker);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addLayout(line);
    column->addWidget(new Hairline);
    column->addWidget(parts.panes, 1);

    // When the user returns from another program, they may have allowed or installed something there.
    connect(qGuiApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive && isVisible()) refresh();
    });
    model.addObserver(*this);
}

SetupView::~SetupView() { parts_->model.removeObserver(*this); }

void SetupView::refresh() {
    parts_->model.refreshReadiness();
    parts_->model.refreshPrograms();
}

void SetupView::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    if (event->spontaneous()) return;
    refresh();
    showChosenPane();
}

void SetupView::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    if (event->spontaneous()) return; // the window is only minimised
    // To get the window to the front, bringForward() may hide it and show it again at once. Then the panes
    // stay, with everything that the user is typing.
    QTimer::singleShot(0, this, [this] {
        if (isVisible()) return;
        for (QScrollArea*& pane : parts_->createdPanes)
            if (pane) std::exchange(pane, nullptr)->deleteLater();
    });
}

void SetupView::changed(Changes changes) {
    if (changes.has(Change::selection) && isVisible()) showChosenPane();
}

void SetupView::showChosenPane() {
    Parts& parts = *parts_;
    const SetupPane chosen = parts.model.state().setupPane;
    parts.picker->choose(std::size_t(chosen));
    QScrollArea*& pane = parts.createdPanes.at(std::size_t(chosen));
    if (!pane) {
        pane = new QScrollArea;
        pane->setFrameShape(QFrame::NoFrame);
        pane->setFocusPolicy(Qt::NoFocus);
        pane->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // rows must not move when it appears
        pane->setWidgetResizable(true);
        pane->setWidget(paneChoices[std::size_t(chosen)].make(parts.model));
        pane->viewport()->setAutoFillBackground(false);
        pane->widget()->setAutoFillBackground(false);
        parts.panes->addWidget(pane);
    }
    parts.panes->setCurrentWidget(pane);
}

} // namespace lavena
