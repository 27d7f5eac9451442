#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"
#include "Platform/System/Path.h"

#include <optional>
#include <string_view>
#include <vector>

/// Files that say who really spoke when: start, end and speaker in each line, seconds, separated by blanks.
/// Anything else is passed over, as are lines that begin with "#".
namespace lavena::cli {

using Reference = std::vector<LabelledSegment>;

Reference parseReference(std::string_view text);
/// Nothing when there is no readable text.
std::optional<Reference> readReference(const platform::Path& file);

/// Who speaks at that moment, if the reference names one speaker and no other. Empty if not.
std::string_view soleSpeaker(const Reference& reference, double seconds);

} // namespace lavena::cli
