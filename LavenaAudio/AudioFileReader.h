#pragma once

#include "Platform/System/Path.h"

#include <vector>

namespace lavena::AudioFileReader {

/// The whole file as 16 kHz mono. Throws platform::AudioError, and CancellationError in a cancelled task.
std::vector<float> samples(const platform::Path& path);

} // namespace lavena::AudioFileReader
