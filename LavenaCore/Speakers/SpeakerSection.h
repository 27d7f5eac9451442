#pragma once

#include "LavenaCore/Speakers/MeetingSpeakers.h"
#include "LavenaCore/Texts/Text.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The last section of a transcript file, which lists the speakers. Users can type a name after each number,
/// as in "- Speaker 2 = Anna", and Lavena then reads the names.
namespace lavena::SpeakerSection {

/// The word before a speaker's number, here and in the transcript.
inline constexpr Text speaker{"Rozmówca", "Speaker"};

std::string markdown(const std::vector<MeetingSpeakers::Summary>& summaries,
                     const std::map<int, std::string>& names, Language language);

/// Returns the names in an edited file, by speaker number. The value is empty if an entry has no name.
/// Speakers without an entry are absent.
std::map<int, std::optional<std::string>> names(std::string_view file);

/// Returns whether somebody has written anything but names into the section or below it.
bool hasNotes(std::string_view file);

/// Returns the file's text above the speaker section, trimmed.
std::string transcriptPart(std::string_view file);

} // namespace lavena::SpeakerSection
