#include "Lavena/Setup/Pane.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Switch.h"
#include "Lavena/Texts/L.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QStyle>
#include <QTimer>
#include <QVBoxLayout>

#include <algorithm>
#include <chrono>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

Section::Section(std::string_view title, std::string_view footer)
    : title_(new Label({}, Colour::text, Style::TextSize::body, QFont::DemiBold)),
      card_(new Card),
      below_(new QVBoxLayout),
      footer_(new Label({}, Colour::secondaryText, Style::TextSize::caption)) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(layoutUnits(1.5));
    column->addWidget(title_);
    column->addWidget(card_);
    column->addLayout(below_);
    title_->setContentsMargins(layoutUnits(1), 0, layoutUnits(1), 0);
    below_->setContentsMargins(layoutUnits(1), 0, layoutUnits(1), 0);
    below_->setSpacing(layoutUnits(0.5));
    below_->addWidget(footer_);
    setTitle(title);
    setFooter(footer);
}

void Section::addBelow(QWidget* widget) { below_->addWidget(widget); }

void Section::setTitle(std::string_view title) {
    title_->setText(title);
    title_->setVisible(!title.empty());
}

void Section::setFooter(std::string_view text) {
    footer_->setText(text);
    footer_->setVisible(!text.empty());
}

QWidget* sideBySide(std::initializer_list<QWidget*> widgets) {
    auto* all = new QWidget;
    auto* line = new QHBoxLayout(all);
    line->setContentsMargins({});
    line->setSpacing(layoutUnits(2));
    for (QWidget* widget : widgets) {
        if (widget == growingGap) {
            line->addStretch(1);
            continue;
        }
        const bool grows = widget->sizePolicy().horizontalPolicy() & QSizePolicy::ExpandFlag;
        line->addWidget(widget, grows ? 1 : 0, Qt::AlignVCenter);
        // Rows keep their height when a button appears or disappears.
        if (dynamic_cast<QPushButton*>(widget)) line->addStrut(widget->sizeHint().height());
    }
    line->addStretch(); // fills the line if no widget grows
    return all;
}

Pane::Pane(AppModel& model) : View(model) {
    auto* line = new QHBoxLayout(this);
    const int scrollBar = style()->pixelMetric(QStyle::PM_ScrollBarExtent); // it takes up part of the margin
    line->setContentsMargins(layoutUnits(4), layoutUnits(4), layoutUnits(4) - scrollBar, layoutUnits(5));
    auto* column = new QWidget;
    // About 640 pixels: in wider rows, a control is far from its title.
    column->setMaximumWidth(layoutUnits(134));
    line->addStretch();
    line->addWidget(column, 1000); // grows to its maximum width before the sides do
    line->addStretch();
    auto* rows = new QVBoxLayout(column);
    rows->setContentsMargins({});
    sections_ = new QVBoxLayout;
    sections_->setSpacing(layoutUnits(4));
    rows->addLayout(sections_);
    rows->addStretch(1);
}

Section* Pane::addSection(std::string_view title, std::string_view footer) {
    auto* section = new Section(title, footer);
    sections_->addWidget(section);
    return section;
}

void Pane::autoRefresh(std::function<void()> refresh) {
    refresh();
    refreshes_.push_back(std::move(refresh));
}

void Pane::changed(Changes changes) {
    if (changes.has(Change::settings | Change::readiness | Change::recording | Change::update |
                    Change::programs))
        refreshAll();
}

void Pane::refreshAll() {
    for (const auto& refresh : refreshes_) refresh();
}

CardRow* Pane::makeToggle(std::string_view title, std::string_view help, std::function<bool()> isOn,
                          std::function<void(bool)> onToggle) {
    auto* toggle = new Switch;
    connect(toggle, &QAbstractButton::clicked, this,
            [toggle, isOn, onToggle = std::move(onToggle)](bool wantsOn) {
                onToggle(wantsOn);
                toggle->setChecked(isOn()); // the model may have refused the change
            });
    autoRefresh([toggle, isOn] { toggle->setChecked(isOn()); });
    return new CardRow(title, help, toggle);
}

CardRow* Pane::makeToggle(std::string_view title, std::string_view help, bool LavenaSettings::*setting) {
    return makeToggle(
        title, help, [this, setting] { return settings().*setting; },
        [this, setting](bool isOn) { set(setting, isOn); });
}

Choice* Pane::makeChoice(const std::vector<std::string>& values,
                         const std::function<std::string(const std::string&)>& textFor,
                         std::string LavenaSettings::*setting) {
    auto* choice =
        new Choice(values, textFor, [this, setting](const std::string& value) { set(setting, value); });
    autoRefresh([this, choice, setting] { choice->choose(settings().*setting); });
    return choice;
}

QPushButton* Pane::makeCopyButton(std::string_view title, std::function<std::string()> text) {
    using namespace std::chrono_literals;
    // The button is wide enough for both of its texts. Otherwise, it would shrink under the pointer.
    auto* button = makeButton(L::copied());
    const int width = button->sizeHint().width();
    button->setText(escapedForButton(title));
    button->setMinimumWidth(std::max(width, button->sizeHint().width()));
    connect(button, &QPushButton::clicked, this, [this, button, text = std::move(text)] {
        QGuiApplication::clipboard()->setText(toQString(text()));
        copied_ = button;
        refreshAll();
        QTimer::singleShot(1500ms, this, [this, button] {
            if (copied_ != button) return;
            copied_ = nullptr;
            refreshAll();
        });
    });
    autoRefresh([this, button, title = std::string(title)] {
        button->setText(escapedForButton(copied_ == button ? L::copied() : title));
    });
    return button;
}

} // namespace lavena
