#include "Lavena/Controls/MarkdownRow.h"

#include "Lavena/Controls/InlineMarkdown.h"
#include "Lavena/Controls/Label.h"

#include <QAbstractTextDocumentLayout>
#include <QFontDatabase>
#include <QFontMetricsF>
#include <QPainter>
#include <QRegularExpression>
#include <QTextCursor>
#include <QTextTable>

#include <algorithm>
#include <cmath>

namespace lavena {

namespace {

using Style::Colour;
using Style::layoutUnits;

constexpr double smallRadius = 6;

bool canBeFollowed(const std::string& link) {
    return link.starts_with("https://") || link.starts_with("http://") || link.starts_with("mailto:");
}

QFont fixedFont(const QFont& surroundingFont) {
    QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    font.setPointSizeF(surroundingFont.pointSizeF() * 0.93); // fixed-width letters look larger
    return font;
}

/// Returns the text with line breaks that don't begin a new paragraph.
QString withSoftLineBreaks(std::string_view text) {
    return toQString(text).replace('\n', QChar::LineSeparator);
}

void insertMarkdown(QTextCursor& cursor, std::string_view markdown, const QFont& font,
                    Qt::LayoutDirection direction) {
    QTextBlockFormat block;
    block.setLayoutDirection(direction);
    cursor.mergeBlockFormat(block);
    for (const StyledText& piece : parseInlineMarkdown(markdown)) {
        QTextCharFormat format;
        format.setFont(piece.isCode ? fixedFont(font) : font);
        if (piece.isStrong) format.setFontWeight(QFont::Bold);
        if (piece.isEmphasized) format.setFontItalic(true);
        if (piece.isStruck) format.setFontStrikeOut(true);
        if (canBeFollowed(piece.link)) {
            format.setAnchor(true);
            format.setAnchorHref(toQString(piece.link));
            format.setForeground(Style::colour(Colour::accentText));
        }
        cursor.insertText(withSoftLineBreaks(piece.text), format);
    }
}

QFont headingFont(int level) {
    return Style::font(level <= 2 ? Style::TextSize::title : Style::TextSize::body, QFont::DemiBold);
}

void insertListItem(QTextCursor& cursor, const MarkdownBlock& item, Qt::LayoutDirection direction) {
    const QFontMetricsF metrics(Style::body());
    // A bullet gets as much room as a one-digit number, so that both kinds of lists are indented equally.
    const double markerWidth =
        std::max(metrics.horizontalAdvance(toQString(item.marker)), metrics.horizontalAdvance("0."));
    const double column = markerWidth + layoutUnits(1.25);
    QTextBlockFormat hanging;
    hanging.setTextIndent(-column);
    if (direction == Qt::RightToLeft) {
        // The marker is on the right. In such a text, Qt takes a right tab for a left one, and the other way
        // round.
        hanging.setRightMargin(column);
        hanging.setTabPositions({QTextOption::Tab(column, QTextOption::RightTab)});
    } else {
        hanging.setLeftMargin(column);
        hanging.setTabPositions({QTextOption::Tab(column, QTextOption::LeftTab)});
    }
    cursor.setBlockFormat(hanging);
    QTextCharFormat marker;
    marker.setForeground(Style::colour(Colour::secondaryText));
    cursor.insertText(toQString(item.marker) + '\t', marker);
    insertMarkdown(cursor, item.text, Style::body(), direction);
}

void insertTable(QTextCursor& cursor, const std::vector<std::vector<std::string>>& rows) {
    std::size_t columns = 1;
    for (const auto& row : rows) columns = std::max(columns, row.size());
    QTextTableFormat tableFormat;
    tableFormat.setBorder(0);
    tableFormat.setCellSpacing(0);
    tableFormat.setCellPadding(0);
    tableFormat.setBorderCollapse(true);
    QTextTable* table = cursor.insertTable(int(rows.size()), int(columns), tableFormat);
    for (int r = 0; r < table->rows(); ++r)
        for (int c = 0; c < table->columns(); ++c) {
            QTextTableCell cell = table->cellAt(r, c);
            QTextTableCellFormat cellFormat;
            cellFormat.setTopPadding(r == 0 ? 0 : layoutUnits(0.5));
            cellFormat.setBottomPadding(layoutUnits(0.5));
            cellFormat.setRightPadding(c + 1 < table->columns() ? layoutUnits(2.5) : 0);
            if (r == 0) {
                cellFormat.setBottomBorder(1);
                cellFormat.setBottomBorderStyle(QTextFrameFormat::BorderStyle_Solid);
                cellFormat.setBottomBorderBrush(Style::colour(Colour::secondaryText, 0.4));
            }
            cell.setFormat(cellFormat);
            const auto& texts = rows[std::size_t(r)];
            QTextCursor inside = cell.firstCursorPosition();
            if (std::size_t(c) >= texts.size()) continue;
            const std::string& text = texts[std::size_t(c)];
            insertMarkdown(inside, text,
                           Style::font(Style::TextSize::body, r == 0 ? QFont::DemiBold : QFont::Normal),
                           directionOf(toQString(text)));
        }
    // Qt puts an empty paragraph after every table. It gets no height.
    cursor.movePosition(QTextCursor::End);
    QTextBlockFormat none;
    none.setLineHeight(0, QTextBlockFormat::FixedHeight);
    cursor.setBlockFormat(none);
}

/// Returns the text with tabs between the cells, as spreadsheets expect it.
QString withTabs(const std::vector<std::vector<std::string>>& rows) {
    QStringList lines;
    for (const auto& row : rows) {
        QStringList cells;
        for (const std::string& cell : row) {
            QString text;
            for (const StyledText& piece : parseInlineMarkdown(cell)) text += toQString(piece.text);
            cells.append(text);
        }
        lines.append(cells.join('\t'));
    }
    return lines.join('\n');
}

} // namespace

std::unique_ptr<QTextDocument> makeTextDocument() {
    auto document = std::make_unique<QTextDocument>();
    document->setUndoRedoEnabled(false);
    document->setDocumentMargin(0);
    document->setDefaultFont(Style::body());
    return document;
}

int estimatedTextHeight(std::size_t letters, int width) {
    const QFontMetricsF metrics(Style::body());
    const double lines = double(letters) * metrics.averageCharWidth() / std::max(width, 1);
    return int(std::ceil(std::max(lines, 1.0)) * metrics.lineSpacing());
}

std::vector<Qt::LayoutDirection> directionsOf(const std::vector<MarkdownBlock>& blocks) {
    // Code says nothing about the language of a text, so it is left out. In an answer that is still arriving,
    // its closing "`" may be missing.
    static const QRegularExpression code("`[^`]*(`|$)");
    std::vector<Qt::LayoutDirection> directions;
    const auto isItem = [&](std::size_t index) {
        return index < blocks.size() && blocks[index].kind == MarkdownBlock::Kind::listItem;
    };
    while (directions.size() < blocks.size()) {
        const std::size_t first = directions.size();
        std::size_t end = first + 1;
        QString text = toQString(blocks[first].text);
        if (isItem(first)) // all items of a list get the same direction
            for (; isItem(end); ++end) text += '\n' + toQString(blocks[end].text);
        text.remove(code);
        directions.insert(directions.end(), end - first, directionOf(text));
    }
    return directions;
}

TextColumn::Row markdownRow(const MarkdownBlock& block, Qt::LayoutDirection direction) {
    TextColumn::Row row{.text = makeTextDocument(), .margins = {0, layoutUnits(1.25), 0, 0}};
    QTextCursor cursor(row.text.get());
    const bool isMirrored = direction == Qt::RightToLeft;
    const auto drawBoxBehind = [&row](int padding, auto draw) {
        row.margins += QMargins(padding, padding, padding, padding);
        row.drawBackground = [draw, padding](QPainter& painter, const QRectF& textBox) {
            draw(painter, textBox.adjusted(-padding, -padding, padding, padding));
        };
    };
    switch (block.kind) {
    case MarkdownBlock::Kind::heading:
        row.margins.setTop(layoutUnits(1.75));
        insertMarkdown(cursor, block.text, headingFont(block.level), direction);
        break;
    case MarkdownBlock::Kind::paragraph:
        insertMarkdown(cursor, block.text, Style::body(), direction);
        break;
    case MarkdownBlock::Kind::listItem:
        row.separator = "\n";
        insertListItem(cursor, block, direction);
        isMirrored ? row.margins.setRight(block.level * layoutUnits(3.4))
                   : row.margins.setLeft(block.level * layoutUnits(3.4));
        break;
    case MarkdownBlock::Kind::code: {
        QTextCharFormat format;
        format.setFont(fixedFont(Style::body()));
        cursor.insertText(withSoftLineBreaks(block.text), format);
        drawBoxBehind(layoutUnits(1.75), [](QPainter& painter, const QRectF& box) {
            Style::drawBox(painter, box, Style::colour(Colour::secondaryText, 0.1), Qt::transparent,
                           smallRadius);
        });
        break;
    }
    case MarkdownBlock::Kind::quote: {
        QFont font = Style::body();
        font.setItalic(true);
        insertMarkdown(cursor, block.text, font, direction);
        isMirrored ? row.margins.setRight(layoutUnits(1.75)) : row.margins.setLeft(layoutUnits(1.75));
        row.drawBackground = [isMirrored](QPainter& painter, const QRectF& textBox) {
            const double x =
                isMirrored ? textBox.right() + layoutUnits(1.75) - 2 : textBox.left() - layoutUnits(1.75);
            painter.fillRect(QRectF(x, textBox.top(), 2, textBox.height()),
                             Style::colour(Colour::secondaryText, 0.4));
        };
        break;
    }
    case MarkdownBlock::Kind::table:
        insertTable(cursor, block.rows);
        wrap(*row.text, QTextOption::WordWrap); // otherwise, names break although another column has room
        row.clipboardText = withTabs(block.rows);
        drawBoxBehind(layoutUnits(1.75), [&text = *row.text](QPainter& painter, QRectF box) {
            box.setWidth(std::min(box.width(), text.idealWidth() + 2 * layoutUnits(1.75)));
            Style::drawBox(painter, box, Style::colour(Colour::secondaryText, 0.08), Qt::transparent,
                           smallRadius);
        });
        break;
    case MarkdownBlock::Kind::rule:
        // An empty line in a tiny font, so that the row with the rule is low.
        row.text->setDefaultFont(QFont(Style::body().family(), 1));
        row.drawBackground = [](QPainter& painter, const QRectF& textBox) {
            painter.fillRect(QRectF(textBox.left(), std::round(textBox.center().y()), textBox.width(), 1),
                             Style::colour(Colour::hairline));
        };
        break;
    }
    return row;
}

} // namespace lavena
