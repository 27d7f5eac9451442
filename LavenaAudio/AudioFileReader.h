#pragma once

#include "Platform/System/Path.h"

#include <vector>

namespace lavena::AudioFileReader {

/// The parts of a file's sound that weren't read.
struct Missing {
    bool end = false;         ///< whether the file ends earlier than it claims to
    bool otherTracks = false; ///< whether the file has several sound tracks, of which only one was read
};

/// Reads an audio or video file and returns its sound as 16 kHz mono samples. If `missing` is given, reports
/// there what wasn't read. Throws platform::AudioError, or platform::CancellationError if cancelled.
std::vector<float> samples(const platform::Path& path, Missing* missing = nullptr);

} // namespace lavena::AudioFileReader
