#pragma once

#include "Lavena/Controls/TextColumn.h"
#include "LavenaCore/Assistant/MarkdownBlock.h"

namespace lavena {

/// One block of an answer, formatted. Of links only those to the web and to people can be followed; nothing
/// is ever fetched.
TextColumn::Row markdownRow(const MarkdownBlock& block);

/// A document in the window's font, without margins, for the rows of a TextColumn.
std::unique_ptr<QTextDocument> makeTextDocument();
/// How high so many letters are on lines of this width, more or less.
int guessedTextHeight(std::size_t letters, int width);

} // namespace lavena
