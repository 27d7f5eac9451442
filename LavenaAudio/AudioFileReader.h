#pragma once

#include "Platform/System/Path.h"

#include <vector>

namespace lavena::AudioFileReader {

/// The whole file as 16 kHz mono; `isCutShort` tells of one that promises more than it holds. Throws
/// platform::AudioError, and CancellationError in a cancelled task.
std::vector<float> samples(const platform::Path& path, bool* isCutShort = nullptr);

} // namespace lavena::AudioFileReader
