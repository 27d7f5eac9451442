#include "Lavena/Window/ChatView.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/TextField.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/ChatItems.h"
#include "LavenaCore/Assistant/QuickAction.h"

#include <QGridLayout>
#include <QHBoxLayout>
#include <QShortcut>
#include <QVBoxLayout>

#include <algorithm>
#include <functional>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

namespace {

// Distances around and between the buttons, the field and the notes
int sideMargin() { return layoutUnits(2.5); }
int spacing() { return layoutUnits(1.75); }

/// Buttons for common questions. They are in as many columns as fit without cutting off a title.
class QuickActions : public QWidget {
public:
    explicit QuickActions(const std::function<void(std::string_view)>& ask) : grid_(new QGridLayout(this)) {
        grid_->setContentsMargins({});
        grid_->setSpacing(layoutUnits(1.25));
        for (const QuickAction action : allQuickActions) {
            auto* button = makeButton(L::quickAction(rawValue(action)),
                                      [ask, action] { ask(prompt(action, preferredLanguage())); });
            button->setFont(Style::font(Style::TextSize::caption, QFont::Normal));
            // Lets the grid decide the width, however long the title is.
            button->setMinimumWidth(1);
            button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
            buttons_.push_back(button);
        }
        setColumns(2);
    }

    /// The preferred size; on a small screen it may get less.
    QSize sizeHint() const override {
        return {2 * columnWidth() + grid_->spacing(), QWidget::sizeHint().height()};
    }
    int heightForWidth(int width) const override {
        const int rows = int(buttons_.size()) / columnsIn(width);
        return rows * (buttons_.front()->sizeHint().height() + grid_->spacing()) - grid_->spacing();
    }

protected:
    void resizeEvent(QResizeEvent*) override { setColumns(columnsIn(width())); }

private:
    int columnsIn(int width) const {
        const int gap = grid_->spacing(), count = int(buttons_.size());
        int columns = std::clamp((width + gap) / (columnWidth() + gap), 1, count);
        while (count % columns != 0) --columns; // so that no row is half empty
        return columns;
    }
    int columnWidth() const {
        int widest = 0;
        for (const QPushButton* button : buttons_) widest = std::max(widest, button->sizeHint().width());
        return widest;
    }
    void setColumns(int columns) {
        if (columns == columns_) return;
        columns_ = columns;
        const int count = int(buttons_.size());
        for (int i = 0; i < count; ++i) grid_->addWidget(buttons_[std::size_t(i)], i / columns, i % columns);
        // A column that is no longer used must not get any room.
        for (int column = 0; column < count; ++column)
            grid_->setColumnStretch(column, column < columns ? 1 : 0);
        grid_->activate(); // tells the surrounding layout the new height at once
    }

    QGridLayout* grid_;
    std::vector<QPushButton*> buttons_;
    int columns_ = 0;
};

} // namespace

ChatView::ChatView(AppModel& model)
    : View(model),
      items_(new ChatItems),
      noMeeting_(new Label(L::noMeeting(), Colour::secondaryText)),
      quickActions_(new QuickActions([this](std::string_view question) { ask(question); })),
      question_(new TextField(L::askPlaceholder(), {.minimumLines = 1, .maximumLines = 5})),
      send_(makeButton(L::send(), [this] { send(); })),
      stop_(makeButton(L::stopAnswer(), [this] { model_.cancelAsk(); })),
      privacyNote_(new Label({}, Colour::secondaryText, Style::TextSize::caption)),
      tokenUsage_(new Label({}, Colour::secondaryText, Style::TextSize::caption)) {
    auto* title = new Label(L::chat(), Colour::text, Style::TextSize::title, QFont::DemiBold);
    title->setContentsMargins(sideMargin(), 0, sideMargin(), 0);
    title->setMinimumHeight(Style::symbolSize() + layoutUnits(2)); // as high as the title of the transcript
    // On a small screen, the answers shrink first, and only then the buttons and texts below them.
    items_->setMinimumHeight(layoutUnits(8));
    items_->onLink = [this](const QString& address) { model_.openLink(address.toStdString()); };
    question_->onReturn = [this] { send(); };
    question_->onChange = [this] { send_->setEnabled(model_.canAsk(question_->text())); };
    send_->setDefault(true);
    const auto addShortcut = [this](QPushButton* button, const QKeySequence& keys) {
        connect(new QShortcut(keys, this), &QShortcut::activated, button, [button] {
            if (button->isVisible()) button->click();
        });
    };
    addShortcut(send_, QKeySequence("Ctrl+Return"));
    addShortcut(stop_, QKeySequence("Ctrl+."));

    // Both buttons have the same width, so that the field doesn't change its own when one replaces the other.
    const int widest = std::max(send_->sizeHint().width(), stop_->sizeHint().width());
    for (auto* button : {send_, stop_}) button->setMinimumSize(widest, question_->height());

    auto* input = new QHBoxLayout;
    input->setSpacing(spacing());
    input->addWidget(question_, 1);
    input->addWidget(send_, 0, Qt::AlignBottom);
    input->addWidget(stop_, 0, Qt::AlignBottom);
    auto* below = new QVBoxLayout;
    below->setContentsMargins(sideMargin(), 0, sideMargin(), 0);
    below->setSpacing(spacing());
    below->addWidget(noMeeting_);
    below->addWidget(quickActions_);
    below->addLayout(input);
    below->addWidget(privacyNote_);
    below->addWidget(tokenUsage_);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, layoutUnits(2), 0, layoutUnits(2.5));
    column->setSpacing(spacing());
    column->addWidget(title);
    column->addWidget(items_, 1);
    column->addLayout(below);
    changed(Changes::all());
}

QSize ChatView::minimumSizeHint() const {
    return View::minimumSizeHint().expandedTo({quickActions_->sizeHint().width() + 2 * sideMargin(), 0});
}

/// Hides the quick actions if very large letters leave no room for them. They couldn't be read if they were
/// squeezed.
bool ChatView::event(QEvent* event) {
    const bool isHandled = View::event(event);
    if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest) {
        int neededHeight = layout()->minimumHeightForWidth(width());
        if (quickActions_->isHidden())
            neededHeight += quickActions_->heightForWidth(width() - 2 * sideMargin()) + spacing();
        quickActions_->setVisible(neededHeight <= height());
    }
    return isHandled;
}

bool ChatView::ask(std::string_view question) {
    // The button that was clicked is disabled until the answer has arrived. Meanwhile, the user can type the
    // next question.
    question_->setFocus();
    return model_.ask(question);
}

void ChatView::send() {
    if (ask(question_->text())) question_->clear();
}

void ChatView::changed(Changes changes) {
    if (!changes.has(Change::chat | Change::meeting | Change::settings)) return;
    const bool hasMeeting = state().meeting.has_value();
    const ChatState* chat = model_.currentChat();
    const bool isAnswering = chat && chat->isAsking;
    const auto id = hasMeeting ? std::optional(state().meeting->id) : std::nullopt;
    items_->showChat(id, chat);
    if (id != meeting_) {
        // When a call begins, its meeting is shown at once, even if the user is typing. What they go on
        // typing isn't a question about that call, so the field loses the focus.
        if (question_->hasFocus() && !question_->text().empty()) items_->setFocus();
        drafts_[meeting_] = question_->text();
        meeting_ = id;
        question_->setText(drafts_[meeting_]);
        question_->moveCursor(QTextCursor::End);
    }
    noMeeting_->setVisible(!hasMeeting);
    quickActions_->setEnabled(hasMeeting && !isAnswering);
    question_->setEnabled(hasMeeting);
    send_->setVisible(!isAnswering);
    send_->setEnabled(model_.canAsk(question_->text()));
    if (!isAnswering && window()->focusWidget() == stop_) question_->setFocus();
    stop_->setVisible(isAnswering);
    privacyNote_->setText(L::chatPrivacyNote(state().settings.engine()));
    const bool showsUsage = state().settings.showUsage && chat && chat->usage;
    tokenUsage_->setVisible(showsUsage);
    if (showsUsage) tokenUsage_->setText(*chat->usage);
}

} // namespace lavena
