#pragma once

#include "Lavena/Controls/TextColumn.h"
#include "LavenaCore/Assistant/MarkdownBlock.h"

namespace lavena {

/// Returns the reading direction of each block of an answer. All items of a list have the same one, so that
/// their markers are on one side.
std::vector<Qt::LayoutDirection> directionsOf(const std::vector<MarkdownBlock>& blocks);
/// Formats one block of an answer, such as a paragraph or a list item, as a row of a TextColumn. Only links
/// to web and mail addresses can be clicked, and nothing is ever downloaded.
TextColumn::Row markdownRow(const MarkdownBlock& block, Qt::LayoutDirection direction);

/// Returns an empty document in the window's font, without margins, for a row of a TextColumn.
std::unique_ptr<QTextDocument> makeTextDocument();
/// Estimates how many pixels high a text with this number of letters is, if its lines have this width.
int estimatedTextHeight(std::size_t letters, int width);

} // namespace lavena
