#pragma once

#include "Platform/System/Path.h"

#include <vector>

namespace lavena::AudioFileReader {

/// What of a file's sound wasn't read.
struct Missing {
    bool end = false;         ///< it promises more than it holds
    bool otherTracks = false; ///< it has several sound tracks, of which one is read
};

/// The whole file as 16 kHz mono. Throws platform::AudioError, and CancellationError in a cancelled task.
std::vector<float> samples(const platform::Path& path, Missing* missing = nullptr);

} // namespace lavena::AudioFileReader
