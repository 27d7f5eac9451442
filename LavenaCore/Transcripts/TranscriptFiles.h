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

/// Returns "2025-03-14 09-05-07 Title.md", with the meeting's UTC offset.
std::string fileName(const Meeting& meeting);
/// Returns the path of the meeting's file in the folder, found by its name; if there is none, the path for a
/// new one. On disks that refuse characters of the title, the name has others. Never throws.
platform::Path file(const Meeting& meeting, const platform::Path& folder);

/// Replaces the file atomically. Creates its folder, and removes what interrupted writes have left there.
/// Returns the file's path, or nothing if its text is no longer `before`: what somebody has saved in the
/// meantime is kept. Throws platform::FileError.
std::optional<platform::Path> write(std::string_view text, const platform::Path& file,
                                    const std::optional<std::string>& before = {});

/// Renames the file after the meeting's title and returns its path. Never overwrites a file; if the file
/// can't be moved, it keeps its name.
platform::Path rename(const platform::Path& file, const Meeting& meeting);

} // namespace lavena::TranscriptFiles
