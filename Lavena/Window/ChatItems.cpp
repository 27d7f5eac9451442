#include "Lavena/Window/ChatItems.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Spinner.h"
#include "Lavena/Texts/L.h"

#include <QApplication>
#include <QClipboard>
#include <QHBoxLayout>
#include <QPainter>
#include <QTextBlock>
#include <QTextCursor>
#include <QTimer>

#include <algorithm>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

ChatItems::ChatItems() : thinking_(new QWidget(viewport())) {
    setAccessibleName(toQString(L::chat()));
    auto* line = new QHBoxLayout(thinking_);
    line->setContentsMargins({});
    line->setSpacing(layoutUnits(1.75));
    line->addWidget(new Spinner);
    line->addWidget(new Label(L::thinking(), Colour::secondaryText), 1);
    thinking_->hide();
}

ChatItems::~ChatItems() = default;

void ChatItems::showChat(std::optional<std::int64_t> meeting, const ChatState* chat) {
    static const std::vector<ChatItem> none;
    const std::vector<ChatItem>& items = chat ? chat->items : none;
    const bool isOtherMeeting = meeting != meeting_;
    meeting_ = meeting;
    if (isOtherMeeting) {
        items_.clear();
        firstRowOfItem_.clear();
        rows_.clear();
    }

    // Usually, only the last items have changed. The rows of the others are kept.
    const auto unchangedItems = std::size_t(std::ranges::mismatch(items_, items).in1 - items_.begin());
    std::size_t firstChangedRow =
        unchangedItems < items_.size() ? firstRowOfItem_[unchangedItems] : rows_.size();
    if (items_.empty()) firstChangedRow = 0; // replaces the hint that an empty chat shows
    const auto changedRows = rows_.begin() + std::ptrdiff_t(firstChangedRow);
    const std::vector<Entry> oldRows(changedRows, rows_.end());
    rows_.erase(changedRows, rows_.end());
    firstRowOfItem_.resize(unchangedItems);
    items_.resize(unchangedItems);
    for (std::size_t i = unchangedItems; i < items.size(); ++i) {
        firstRowOfItem_.push_back(rows_.size());
        items_.push_back(items[i]);
        add(items[i], rows_);
        if (rows_.back().kind == Entry::Kind::copyButton && !copyButtons_.contains(items[i].id))
            copyButtons_[items[i].id].reset(makeCopyButton(items[i]));
    }
    if (items.empty() && meeting) rows_.push_back({Entry::Kind::hint, {}, L::chatEmpty()});
    std::erase_if(copyButtons_, [&](const auto& button) {
        return std::ranges::find(items_, button.first, &ChatItem::id) == items_.end();
    });
    if (isOtherMeeting) return reset();
    // The first new rows may equal the old ones. Only the rows from the first difference on are replaced.
    for (const Entry& old : oldRows) {
        if (firstChangedRow == rows_.size() || rows_[firstChangedRow] != old) break;
        ++firstChangedRow;
    }
    reloadRowsFrom(firstChangedRow);
}

void ChatItems::add(const ChatItem& item, std::vector<Entry>& rows) {
    using Kind = Entry::Kind;
    if (item.role != ChatItem::Role::assistant)
        return rows.push_back(
            {item.role == ChatItem::Role::user ? Kind::question : Kind::notice, item.id, item.text});
    if (item.text.empty() && !item.isFinal) return rows.push_back({Kind::thinking, item.id});
    std::vector<MarkdownBlock> blocks = MarkdownBlock::parse(item.text);
    const auto directions = directionsOf(blocks);
    for (std::size_t i = 0; i < blocks.size(); ++i)
        rows.push_back({.kind = Kind::block,
                        .item = item.id,
                        .block = std::move(blocks[i]),
                        .beginsItem = i == 0,
                        .direction = directions[i]});
    if (item.isFinal)
        rows.push_back({.kind = Kind::copyButton, .item = item.id, .beginsItem = blocks.empty()});
}

ChatItems::Row ChatItems::row(std::size_t index) const {
    const Entry& entry = rows_[index];
    Row row;
    const auto write = [&row](std::string_view text, Colour colour = Colour::text) {
        row.text = makeTextDocument();
        QTextCharFormat format;
        format.setForeground(Style::colour(colour));
        QTextBlockFormat block;
        block.setLayoutDirection(directionOf(toQString(text)));
        QTextCursor cursor(row.text.get());
        cursor.setBlockFormat(block);
        cursor.insertText(toQString(text).replace('\n', QChar::LineSeparator), format);
    };
    const int padding = layoutUnits(1.75);
    switch (entry.kind) {
    case Entry::Kind::hint:
        write(entry.text, Colour::secondaryText);
        break;
    case Entry::Kind::question:
        write(entry.text);
        row.margins = {padding, padding, padding, padding};
        row.drawBackground = [padding, document = row.text.get()](QPainter& painter, QRectF textBox) {
            const double width = std::min(textBox.width(), document->idealWidth() + 1);
            const bool isMirrored = document->firstBlock().textDirection() == Qt::RightToLeft;
            if (isMirrored) textBox.setLeft(textBox.right() - width);
            textBox.setWidth(width);
            Style::drawBox(painter, textBox.adjusted(-padding, -padding, padding, padding),
                           Style::colour(Colour::accent, 0.12));
        };
        break;
    case Entry::Kind::notice:
        write(entry.text);
        row.margins.setLeft(Style::symbolSize() + layoutUnits(1.25));
        row.drawBackground = [left = row.margins.left()](QPainter& painter, const QRectF& textBox) {
            const double line = QFontMetricsF(Style::body()).height();
            drawSymbol(painter, {textBox.left() - left, textBox.top(), double(Style::symbolSize()), line},
                       Symbol::exclamationCircle, Style::colour(Colour::warning));
        };
        break;
    case Entry::Kind::block:
        row = markdownRow(entry.block, entry.direction);
        break;
    case Entry::Kind::thinking:
        break;
    case Entry::Kind::copyButton:
        // Further left, because the button has no visible edge.
        row.margins = {-layoutUnits(1.25), layoutUnits(0.5), 0, 0};
        break;
    }
    if (entry.beginsItem && index > 0) row.margins.setTop(row.margins.top() + layoutUnits(2.5));
    row.margins += QMargins(layoutUnits(2.5), 0, layoutUnits(0.5), 0);
    return row;
}

int ChatItems::estimatedHeight(std::size_t index, int width) const {
    const Entry& entry = rows_[index];
    std::size_t letters = entry.text.size() + entry.block.text.size();
    // Each cell of a table counts as a full line of letters, which are about 10 pixels wide.
    for (const auto& row : entry.block.rows) letters += row.size() * std::size_t(std::max(width, 1)) / 10;
    return estimatedTextHeight(letters, width) + (entry.beginsItem ? layoutUnits(4) : layoutUnits(1.25));
}

QWidget* ChatItems::widget(std::size_t index) const {
    const Entry& entry = rows_[index];
    return entry.kind == Entry::Kind::thinking ? thinking_ : copyButtons_.at(entry.item).get();
}

QString ChatItems::screenReaderText(std::size_t index) const {
    const Entry& entry = rows_[index];
    const QString text = TextColumn::screenReaderText(index);
    if (entry.kind == Entry::Kind::question) return toQString(L::you()) + text;
    if (entry.kind == Entry::Kind::notice) return toQString(L::notice()) + text;
    return entry.kind == Entry::Kind::block && entry.beginsItem ? "Claude: " + text : text;
}

QPushButton* ChatItems::makeCopyButton(const ChatItem& item) {
    auto* button = makeButton({});
    button->setParent(viewport());
    button->setFlat(true);
    button->setFont(Style::caption());
    button->setCursor(Qt::ArrowCursor);
    const auto show = [button](Symbol symbol, const std::string& title) {
        button->setIcon(lavena::symbol(symbol, Colour::secondaryText));
        button->setText(escapedForButton(title));
    };
    show(Symbol::copy, L::copyAnswer());
    connect(button, &QPushButton::clicked, button, [button, show, text = toQString(item.text)] {
        QApplication::clipboard()->setText(text);
        // For one and a half seconds, the button says that the text was copied.
        show(Symbol::checkmark, L::copied());
        QTimer::singleShot(1500, button, [show] { show(Symbol::copy, L::copyAnswer()); });
    });
    return button;
}

} // namespace lavena
