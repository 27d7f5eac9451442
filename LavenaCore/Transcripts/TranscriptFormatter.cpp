#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include "LavenaCore/Speakers/SpeakerSection.h"
#include "LavenaCore/Texts/Text.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>

namespace lavena {

namespace {

constexpr Text me{"Ja", "Me"}, others{"Rozmówcy", "Others"};
constexpr Text startLabel{"Start", "Start"}, endLabel{"Koniec", "End"};
constexpr Text transcriptHeading{"Transkrypcja", "Transcript"};

} // namespace

std::string TranscriptFormatter::timestamp(double seconds) {
    const std::int64_t total = platform::numbers::truncated(std::max(0.0, seconds)).value_or(0);
    return fmt::format("{:02}:{:02}:{:02}", total / 3600, total % 3600 / 60, total % 60);
}

std::string TranscriptFormatter::label(Speaker speaker, std::optional<int> number) const {
    if (speaker == Speaker::others && number) {
        const auto name = speakers.names.find(*number);
        return name != speakers.names.end()
                   ? name->second
                   : fmt::format("{} {}", SpeakerSection::speaker.in(language), *number);
    }
    return std::string((speaker == Speaker::me ? me : others).in(language));
}

std::vector<std::string> TranscriptFormatter::lines(const Segment& segment) const {
    const std::string prefix = includeIds ? fmt::format("#{} ", segment.id) : "";
    std::vector<std::string> lines;
    for (const MeetingSpeakers::Piece& piece : speakers.pieces(segment))
        lines.push_back(fmt::format("{}[{}] {}: {}", prefix, timestamp(piece.start),
                                    label(segment.speaker, piece.speaker), piece.text));
    return lines;
}

/// Despite its name, returns several lines if several people speak in the segment.
std::string TranscriptFormatter::line(const Segment& segment) const {
    return platform::text::joined(lines(segment), "\n");
}

std::string TranscriptFormatter::text(const std::vector<Segment>& segments) const {
    std::vector<std::string> lines;
    for (const Segment& segment : segments) lines.push_back(line(segment));
    return platform::text::joined(lines, "\n");
}

std::string TranscriptFormatter::markdown(const Meeting& meeting,
                                          const std::vector<Segment>& segments) const {
    const auto dateLine = [&](const Text& label, platform::Date date) {
        return fmt::format("- {}: {}\n", label.in(language), meeting.clockTime(date));
    };
    std::string text = "# " + meeting.title + "\n\n" + dateLine(startLabel, meeting.startedAt);
    if (meeting.endedAt) text += dateLine(endLabel, *meeting.endedAt);
    text += fmt::format("\n## {}\n\n", transcriptHeading.in(language));
    std::vector<std::string> items;
    for (const Segment& segment : segments)
        for (const std::string& line : lines(segment)) items.push_back("- " + line);
    text += platform::text::joined(items, "\n") + "\n";
    if (const auto summaries = speakers.summaries(segments); !summaries.empty())
        text += "\n" + SpeakerSection::markdown(summaries, speakers.names, language);
    return text;
}

bool TranscriptFormatter::lacksMeetingEnd(std::string_view markdown) {
    const std::string_view head = markdown.substr(0, markdown.find("\n## "));
    const auto has = [head](const Text& label) {
        return std::ranges::any_of(allLanguages, [&](Language language) {
            return head.find(fmt::format("\n- {}: ", label.in(language))) != head.npos;
        });
    };
    return has(startLabel) && !has(endLabel);
}

} // namespace lavena
