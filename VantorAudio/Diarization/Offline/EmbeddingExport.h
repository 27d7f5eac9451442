#pragma once

#include "Platform/System/Path.h"

#include <span>

namespace vantor {

struct TimedEmbedding;

/// Writes all embeddings with their speakers to a JSON file; -1 marks an embedding without a speaker. Throws
/// platform::JsonError for a value that isn't finite, and platform::FileError; the file then stays as it was.
void exportEmbeddings(std::span<const TimedEmbedding> embeddings, std::span<const int> assignments,
                      const platform::Path& file);

} // namespace vantor
