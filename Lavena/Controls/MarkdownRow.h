#pragma once

#include "Lavena/Controls/TextColumn.h"
#include "LavenaCore/Assistant/MarkdownBlock.h"

namespace lavena {

/// Returns the reading direction of each block of an answer; all items of a list have the same one.
std::vector<Qt::LayoutDirection> directionsOf(const std::vector<MarkdownBlock>& blocks);
/// Formats one block of an answer. Only web and mail links can be followed; nothing is ever downloaded.
TextColumn::Row markdownRow(const MarkdownBlock& block, Qt::LayoutDirection direction);

/// A document in the window's font, without margins, for the rows of a TextColumn.
std::unique_ptr<QTextDocument> makeTextDocument();
/// Estimates the height of that many letters on lines of this width.
int guessedTextHeight(std::size_t letters, int width);

} // namespace lavena
