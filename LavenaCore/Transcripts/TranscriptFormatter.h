#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Speakers/MeetingSpeakers.h"
#include "LavenaCore/Texts/Language.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// Formats segments, the stored utterances of a meeting, as text for people and AI programs.
struct TranscriptFormatter {
    Language language;
    MeetingSpeakers speakers = {};
    bool includeIds = false; ///< lines begin with the segment's id, as in "#12 "

    /// Returns hours, minutes and seconds, such as "01:02:05".
    static std::string timestamp(double seconds);
    /// Returns the name shown for a speaker: what the user has typed, or else a name such as "Speaker 2".
    std::string label(Speaker speaker, std::optional<int> number) const;

    /// Returns a line such as "[00:01:10] Rozmówca 2: text". If several people speak in the segment, returns
    /// a line for each piece that one of them says.
    std::vector<std::string> lines(const Segment& segment) const;
    std::string line(const Segment& segment) const; ///< lines() as one text, with line feeds in between
    std::string text(const std::vector<Segment>& segments) const;
    /// Returns the text of the meeting's transcript file, with dates in the meeting's UTC offset.
    std::string markdown(const Meeting& meeting, const std::vector<Segment>& segments) const;
    /// Returns whether a text from `markdown()` was written before the meeting ended. Such a text has no end
    /// time. It may be in any language.
    static bool lacksMeetingEnd(std::string_view markdown);
};

} // namespace lavena
