#pragma once

#include "Platform/System/Path.h"

#include <span>

namespace vantor {

struct TimedEmbedding;

/// Writes all embeddings and the speakers they were given to a JSON file. An embedding without an assignment
/// is marked -1. Throws platform::JsonError for a value that isn't finite, and platform::FileError; the file
/// is then as it was.
void exportEmbeddings(std::span<const TimedEmbedding> embeddings, std::span<const int> assignments,
                      const platform::Path& file);

} // namespace vantor
