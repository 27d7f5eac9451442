#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "Platform/System/Path.h"

#include <optional>
#include <string>
#include <string_view>

/// The transcript files: one Markdown file for each meeting, named after the meeting's start and title.
namespace lavena::TranscriptFiles {

platform::Path defaultFolder(); ///< "Lavena" in the user's documents

/// Returns the start time, in the meeting's UTC offset, and the title: "2025-03-14 09-05-07 Title.md".
std::string fileName(const Meeting& meeting);
/// Looks in the folder for a file with the meeting's fileName(), and returns its path. If there is none,
/// returns the path for a new one. Some disks refuse characters in the title; the file's name then has "-" in
/// their place. Never throws.
platform::Path file(const Meeting& meeting, const platform::Path& folder);

/// Writes the file atomically and returns its path. Creates its folder if necessary, and removes temporary
/// files that interrupted writes have left there. Throws platform::FileError.
///
/// `before` is the file's text as the caller last read it, or nothing if there was no file. If the file has
/// another text now, somebody has edited it in the meantime: it is left as it is, and nothing is returned.
std::optional<platform::Path> write(std::string_view text, const platform::Path& file,
                                    const std::optional<std::string>& before = {});

/// Renames the file after the meeting's title and returns its path. Never overwrites another file. If the
/// file can't be moved, it keeps its name.
platform::Path rename(const platform::Path& file, const Meeting& meeting);

} // namespace lavena::TranscriptFiles
