#pragma once

#include "Lavena/Controls/TextColumn.h"
#include "LavenaCore/Assistant/MarkdownBlock.h"

namespace lavena {

/// Where each of an answer's blocks is read from. The items of a list all have their markers on one side.
std::vector<Qt::LayoutDirection> directionsOf(const std::vector<MarkdownBlock>& blocks);
/// One block of an answer, formatted. Of links only those to the web and to people can be followed; nothing
/// is ever fetched.
TextColumn::Row markdownRow(const MarkdownBlock& block, Qt::LayoutDirection direction);

/// A document in the window's font, without margins, for the rows of a TextColumn.
std::unique_ptr<QTextDocument> makeTextDocument();
/// How high so many letters are on lines of this width, more or less.
int guessedTextHeight(std::size_t letters, int width);

} // namespace lavena
