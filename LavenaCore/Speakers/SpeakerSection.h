#pragma once

#include "LavenaCore/Speakers/MeetingSpeakers.h"
#include "LavenaCore/Texts/Text.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The end of a transcript file, where people type the speakers' names and the application reads them.
namespace lavena::SpeakerSection {

/// Stands before a speaker's number, here and in the transcript.
inline constexpr Text speaker{"Rozmówca", "Speaker"};

std::string markdown(const std::vector<MeetingSpeakers::Summary>& summaries,
                     const std::map<int, std::string>& names, Language language);

/// What an edited file says of each speaker number: a name, or nothing where the user left or made it empty.
/// Numbers without an entry are absent.
std::map<int, std::optional<std::string>> names(std::string_view file);

/// Whether somebody has written more than names there, or anything below.
bool hasNotes(std::string_view file);

/// The file's text above its speaker section, trimmed.
std::string transcriptPart(std::string_view file);

} // namespace lavena::SpeakerSection
