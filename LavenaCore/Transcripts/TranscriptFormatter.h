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

/// Turns stored utterances into text for people and for AI programs.
struct TranscriptFormatter {
    Language language;
    MeetingSpeakers speakers = {};
    bool includeIds = false; ///< lines begin with "#", the segment's id and a blank

    /// Hours, minutes and seconds: "01:02:05".
    static std::string timestamp(double seconds);
    std::string label(Speaker speaker, std::optional<int> number) const;

    /// "[00:01:10] Rozmówca 2: text", one line for each piece of the segment.
    std::vector<std::string> lines(const Segment& segment) const;
    std::string line(const Segment& segment) const; ///< the lines in one text
    std::string text(const std::vector<Segment>& segments) const;
    /// The meeting's transcript file, with dates by the meeting's clocks.
    std::string markdown(const Meeting& meeting, const std::vector<Segment>& segments) const;
    /// Whether such a text, in any language, is from before the meeting's end: its head has only the start.
    static bool isBegun(std::string_view markdown);
};

} // namespace lavena
