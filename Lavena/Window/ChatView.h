#pragma once

#include "Lavena/Controls/View.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

class QPushButton;

namespace lavena {

class ChatItems;
class Label;
class TextField;

/// Lets the user ask questions about the meeting shown, and shows the answers. AppModel keeps the questions
/// and answers, and this view only what the user is typing.
class ChatView : public View<> {
public:
    explicit ChatView(AppModel& model);

    QSize minimumSizeHint() const override;

private:
    void changed(Changes changes) override;
    bool event(QEvent* event) override;
    bool ask(std::string_view question);
    void send();

    ChatItems* items_;
    Label* noMeeting_;
    QWidget* quickActions_;
    TextField* question_;
    QPushButton *send_, *stop_;
    Label *privacyNote_, *tokenUsage_;
    std::optional<std::int64_t> meeting_; ///< the meeting that `question_` is about; empty if none is shown
    /// For each meeting, what the user has typed but not sent. The key is a value of `meeting_`.
    std::map<std::optional<std::int64_t>, std::string> drafts_;
};

} // namespace lavena
