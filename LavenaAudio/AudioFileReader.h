#pragma once

#include "Platform/System/Path.h"

#include <vector>

namespace lavena::AudioFileReader {

/// The parts of a file's sound that weren't read.
struct Missing {
    bool end = false;         ///< the file is shorter than it claims to be
    bool otherTracks = false; ///< it has several sound tracks; only one is read
};

/// Returns the whole file as 16 kHz mono. Throws platform::AudioError, and CancellationError if cancelled.
std::vector<float> samples(const platform::Path& path, Missing* missing = nullptr);

} // namespace lavena::AudioFileReader
