#include "Lavena/Window/Banners.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Texts/L.h"

#include <QHBoxLayout>
#include <QPainter>

namespace lavena {

namespace {

using Style::Colour;
using Style::layoutUnits;

QHBoxLayout* makeLine(QWidget* banner) {
    auto* line = new QHBoxLayout(banner);
    line->setContentsMargins(layoutUnits(3), layoutUnits(1.75), layoutUnits(3), layoutUnits(1.75));
    line->setSpacing(layoutUnits(2));
    return line;
}

void fill(QWidget& banner, Colour colour, double opacity) {
    QPainter painter(&banner);
    painter.fillRect(banner.rect(), Style::colour(colour, opacity));
}

} // namespace

RecordingBanner::RecordingBanner(AppModel& model)
    : View(model),
      title_(new LineLabel),
      stop_(makeButton(L::stopMeeting(), [this] { model_.stopMeeting(AppModel::StopReason::manual); })) {
    auto* line = makeLine(this);
    line->addWidget(new SymbolLabel(Symbol::recordCircleFilled, Colour::recording));
    line->addWidget(title_, 1);
    line->addWidget(makeButton(L::show(), [this] {
        if (const auto meeting = model_.recordingMeeting()) model_.setSelection(SidebarItem{meeting->id});
    }));
    line->addWidget(stop_);
    changed(Changes::all());
}

void RecordingBanner::changed(Changes changes) {
    if (!changes.has(Change::recording | Change::meetings | Change::selection)) return;
    const auto meeting = model_.recordingMeeting();
    setVisible(meeting && state().selection != SidebarItem{meeting->id});
    if (!meeting) return;
    const bool isRecording = state().recording.isRecording();
    const std::int64_t backlog = state().backlog.at(meeting->id);
    const std::string title = isolated(meeting->title); // keeps the reading direction of a Hebrew title
    // The backlog includes the utterance being recognised, so others are waiting only from 2 on.
    title_->setText(isRecording    ? L::recordingBanner(title)
                    : backlog >= 2 ? L::finishingBanner(title) + " · " + L::backlog(backlog)
                                   : L::finishingBanner(title));
    stop_->setVisible(isRecording);
}

void RecordingBanner::paintEvent(QPaintEvent*) { fill(*this, Colour::recording, 0.08); }

MessageBanner::MessageBanner(AppModel& model)
    : View(model),
      symbol_(new SymbolLabel(Symbol::infoCircleFilled, Colour::running)),
      message_((new Label)->withSelectableText()) {
    auto* line = makeLine(this);
    line->addWidget(symbol_, 0, Qt::AlignTop);
    line->addWidget(message_, 1);
    auto* close = new SymbolButton(Symbol::xmark, L::dismiss(), [this] { model_.dismissBanner(); });
    line->addWidget(close, 0, Qt::AlignTop);
    // Aligns the symbol and the button with the first line of the message.
    const int lineHeight = close->sizeHint().height();
    const int padding = (lineHeight - symbol_->sizeHint().height()) / 2;
    symbol_->setFixedHeight(lineHeight);
    message_->setContentsMargins(0, padding, 0, padding);
    changed(Changes::all());
}

void MessageBanner::changed(Changes changes) {
    if (!changes.has(Change::banner)) return;
    const auto& banner = state().banner;
    setVisible(banner.has_value());
    if (!banner) return;
    message_->setText(banner->message);
    const bool isError = banner->kind == Banner::Kind::error;
    isError ? symbol_->setSymbol(Symbol::exclamationTriangleFilled, Colour::warning)
            : symbol_->setSymbol(Symbol::infoCircleFilled, Colour::running);
    update();
}

void MessageBanner::paintEvent(QPaintEvent*) {
    if (!state().banner) return;
    const bool isError = state().banner->kind == Banner::Kind::error;
    isError ? fill(*this, Colour::warning, 0.1) : fill(*this, Colour::running, 0.08);
}

} // namespace lavena
