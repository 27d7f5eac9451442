#pragma once

#include "Lavena/Controls/MarkdownRow.h"
#include "Lavena/Model/AppState.h"

#include <map>
#include <memory>

class QPushButton;

namespace lavena {

/// A column with the questions and answers of one chat. Each paragraph, list item or table of an answer is a
/// row of its own. So while an answer arrives, usually only its last row changes.
class ChatItems : public TextColumn {
public:
    ChatItems();
    ~ChatItems() override;

    /// Shows the chat of this meeting; `chat` is null if nothing has been asked yet.
    void showChat(std::optional<std::int64_t> meeting, const ChatState* chat);

    std::size_t count() const override { return rows_.size(); }
    QString screenReaderText(std::size_t index) const override;

private:
    /// The content of a row.
    struct Entry {
        enum class Kind { hint, question, thinking, block, copyButton, notice };
        Kind kind;
        std::string item; ///< id of the ChatItem to which the row belongs
        std::string text = {};
        MarkdownBlock block = {};
        bool beginsItem = true; ///< whether this is the first row of its ChatItem
        Qt::LayoutDirection direction = Qt::LeftToRight;
        bool operator==(const Entry&) const = default;
    };

    Row row(std::size_t index) const override;
    int estimatedHeight(std::size_t index, int width) const override;
    QWidget* widget(std::size_t index) const override;
    static void add(const ChatItem& item, std::vector<Entry>& rows);
    QPushButton* makeCopyButton(const ChatItem& item);

    std::optional<std::int64_t> meeting_;
    std::vector<ChatItem> items_;
    std::vector<std::size_t> firstRowOfItem_; ///< index of each item's first row
    std::vector<Entry> rows_;
    QWidget* thinking_;
    std::map<std::string, std::unique_ptr<QPushButton>> copyButtons_; ///< by item id
};

} // namespace lavena
