#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "Platform/System/Path.h"

#include <optional>
#include <string>
#include <string_view>

/// One Markdown file for each meeting in the user's transcript folder, named after the meeting's start and
/// title.
namespace lavena::TranscriptFiles {

platform::Path defaultFolder(); ///< "Lavena" in the user's documents

/// "2025-03-14 09-05-07 Title.md" by the meeting's clocks.
std::string fileName(const Meeting& meeting);
/// Where the folder has the meeting's file by its name; where there is none, the place for one. Some disks
/// refuse characters that a title may have: there the name has others. Never throws.
platform::Path file(const Meeting& meeting, const platform::Path& folder);

/// Replaces the file in one step and makes its folder; clears what writes that were killed left there.
/// Returns where it is then, or nothing if it doesn't say `before` any more: what somebody has saved
/// meanwhile stays. Throws platform::FileError.
std::optional<platform::Path> write(std::string_view text, const platform::Path& file,
                                    const std::optional<std::string>& before = {});

/// Gives the meeting's file the name of its title, and returns where it is then. Overwrites nothing; a file
/// that can't be moved keeps its name.
platform::Path rename(const platform::Path& file, const Meeting& meeting);

} // namespace lavena::TranscriptFiles
