#pragma once

#include "Platform/System/Path.h"

#include <span>

namespace vantor {

struct TimedEmbedding;

/// Writes all embeddings with their speakers to a JSON file. `assignments` holds the speaker of each
/// embedding; a negative number stands for none. Throws platform::FileError, and platform::JsonError for a
/// value that isn't finite. The file then stays as it was.
void exportEmbeddings(std::span<const TimedEmbedding> embeddings, std::span<const int> assignments,
                      const platform::Path& file);

} // namespace vantor
