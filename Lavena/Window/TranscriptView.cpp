#include "Lavena/Window/TranscriptView.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/MarkdownRow.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/MeetingActions.h"
#include "Lavena/Window/StatusLine.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include <QGridLayout>
#include <QHBoxLayout>
#include <QMenu>
#include <QTextCursor>
#include <QVBoxLayout>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

/// The list of utterances, with a row for each. If several people speak in an utterance, its row has a
/// heading and a text for each of them.
class Utterances : public TextColumn {
public:
    explicit Utterances(const AppState& state) : state_(state) {
        setAccessibleName(toQString(L::transcript()));
    }

    using TextColumn::insertRow;
    using TextColumn::reset;

    /// Shows the speakers again, because they or their names have changed.
    void relabel() {
        formatter_.language = preferredLanguage();
        formatter_.speakers.names = state_.speakers.names;
        restyleRows();
    }

    std::size_t count() const override { return state_.segments.size(); }

protected:
    Row row(std::size_t index) const override {
        const Segment& segment = state_.segments[index];
        Row row{.text = makeTextDocument(),
                .margins = {layoutUnits(3.25), layoutUnits(1.5), layoutUnits(1), layoutUnits(1.5)}};
        QTextCursor cursor(row.text.get());
        QTextCharFormat caption, body;
        caption.setFont(Style::caption());
        caption.setForeground(
            Style::colour(segment.speaker == Speaker::me ? Colour::accentText : Colour::secondaryText));
        QTextBlockFormat textBlock, captionBlock;
        textBlock.setTopMargin(layoutUnits(0.25));
        for (const auto& piece : state_.speakers.pieces(segment)) {
            // The speaker's name is on the side where the text begins.
            textBlock.setLayoutDirection(directionOf(toQString(piece.text)));
            captionBlock.setLayoutDirection(textBlock.layoutDirection());
            const bool isFirst = row.clipboardText.isEmpty();
            if (!isFirst) {
                captionBlock.setTopMargin(layoutUnits(3));
                cursor.insertBlock();
                row.clipboardText += row.separator;
            }
            cursor.setBlockFormat(captionBlock);
            const QString heading = toQString(TranscriptFormatter::timestamp(piece.start) + " · " +
                                              formatter_.label(segment.speaker, piece.speaker));
            cursor.insertText(heading, caption);
            cursor.insertBlock(textBlock, body);
            cursor.insertText(toQString(piece.text).replace('\n', QChar::LineSeparator), body);
            row.clipboardText += heading + '\n' + toQString(piece.text);
        }
        return row;
    }
    int estimatedHeight(std::size_t index, int width) const override {
        const int sideMargins = layoutUnits(4.25), headingAndMargins = layoutUnits(6.75);
        return estimatedTextHeight(state_.segments[index].text.size(), width - sideMargins) +
               headingAndMargins;
    }

private:
    const AppState& state_;
    TranscriptFormatter formatter_{preferredLanguage()};
};

TranscriptView::TranscriptView(AppModel& model)
    : View(model),
      title_(new LineLabel({}, Colour::text, Style::TextSize::title, QFont::DemiBold)),
      copy_(new SymbolButton(Symbol::copy, L::copyTranscript(), [this] { copyTranscript(); })),
      export_(new SymbolButton(Symbol::share, L::exportMarkdown(), [this] { model_.exportMarkdown(); })),
      more_(new SymbolButton(Symbol::ellipsisCircle, L::more())),
      utterances_(new Utterances(state())),
      placeholder_(new Label({}, Colour::secondaryText)) {
    auto* header = new QHBoxLayout;
    header->setContentsMargins(layoutUnits(3.25), 0, layoutUnits(2), 0);
    header->setSpacing(layoutUnits(0.75));
    header->addWidget(title_, 1);
    for (SymbolButton* button : {copy_, export_, more_}) header->addWidget(button);
    auto* menu = new QMenu(more_);
    more_->setMenu(menu);
    more_->setPopupMode(QToolButton::InstantPopup);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        menu->clear();
        if (state().meeting) MeetingActions::addTo(*menu, model_, *state().meeting, this);
    });

    auto* jumpButton =
        makeButton(L::jumpToLatest(), [this] { utterances_->scrollToEnd(/*isAnimated=*/true); });
    jumpButton->setIcon(symbol(Symbol::arrowDownCircleFilled, Colour::accent));
    jumpToLatest_ = new QWidget;
    auto* margins = new QVBoxLayout(jumpToLatest_);
    margins->setContentsMargins(0, 0, layoutUnits(4), layoutUnits(2));
    margins->addWidget(jumpButton);
    jumpToLatest_->hide();
    placeholder_->setAlignment(Qt::AlignCenter);
    placeholder_->setContentsMargins(layoutUnits(4), layoutUnits(4), layoutUnits(4), layoutUnits(4));

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, layoutUnits(2), 0, 0);
    column->setSpacing(layoutUnits(1));
    column->addLayout(header);
    auto* status = new StatusLine(model);
    status->setContentsMargins(layoutUnits(3.25), 0, layoutUnits(2), 0);
    column->addWidget(status);
    auto* list = new QGridLayout;
    list->addWidget(utterances_, 0, 0);
    list->addWidget(placeholder_, 0, 0);
    list->addWidget(jumpToLatest_, 0, 0, Qt::AlignRight | Qt::AlignBottom);
    column->addLayout(list, 1);

    // When the user has scrolled to the end, they have seen all new utterances.
    utterances_->onScroll = [this] {
        if (utterances_->isAtEnd()) jumpToLatest_->hide();
    };
    changed(Changes::all());
    segmentsReplaced();
}

/// Makes the column at least 40 letters wide, because shorter lines are hard to read.
QSize TranscriptView::minimumSizeHint() const {
    constexpr int letters = 40;
    return View::minimumSizeHint().expandedTo({letters * QFontMetrics(Style::body()).averageCharWidth(), 0});
}

void TranscriptView::changed(Changes changes) {
    const auto& meeting = state().meeting;
    if (changes.has(Change::meeting)) {
        title_->setText(meeting ? meeting->title : L::transcript());
        export_->setEnabled(meeting.has_value());
        more_->setVisible(meeting.has_value());
    }
    if (changes.has(Change::speakers)) utterances_->relabel();
    if (changes.has(Change::meeting | Change::recording)) updatePlaceholder();
}

void TranscriptView::segmentsReplaced() {
    utterances_->reset();
    jumpToLatest_->hide();
    updatePlaceholder();
}

void TranscriptView::segmentInserted(std::size_t index) {
    utterances_->insertRow(index);
    if (!utterances_->isAtEnd()) jumpToLatest_->show();
    updatePlaceholder();
}

void TranscriptView::updatePlaceholder() {
    const bool isEmpty = state().segments.empty();
    copy_->setEnabled(!isEmpty);
    placeholder_->setVisible(isEmpty);
    const bool isLive = state().meeting && state().recording.isProcessing(state().meeting->id);
    placeholder_->setText(isLive ? L::noSegmentsLive() : L::noSegmentsFinished());
}

void TranscriptView::copyTranscript() {
    model_.copyTranscript();
    // For one and a half seconds, the button says that the text was copied.
    copy_->setSymbol(Symbol::checkmark, L::copied());
    QTimer::singleShot(1500, copy_, [this] { copy_->setSymbol(Symbol::copy, L::copyTranscript()); });
}

} // namespace lavena
