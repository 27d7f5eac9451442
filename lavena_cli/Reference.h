#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"
#include "Platform/System/Path.h"

#include <optional>
#include <string_view>
#include <vector>

/// Reference files say who really spoke when. Each line has the start and end in seconds and the speaker,
/// separated by spaces: "12.5 14 Anna". All other lines are ignored, such as those that begin with "#".
namespace lavena::cli {

using Reference = std::vector<LabelledSegment>;

Reference parseReference(std::string_view text);
/// Returns nothing if the file can't be read or isn't text.
std::optional<Reference> readReference(const platform::Path& file);

/// Returns who speaks at that moment if the reference names exactly one speaker, otherwise an empty text.
std::string_view soleSpeaker(const Reference& reference, double seconds);

} // namespace lavena::cli
