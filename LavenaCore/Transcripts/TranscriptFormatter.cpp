#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>

namespace lavena {

const std::map<Speaker, std::string>& TranscriptFormatter::polishLabels() {
    static const std::map<Speaker, std::string> labels{{Speaker::me, "Ja"}, {Speaker::others, "Rozmówcy"}};
    return labels;
}

const std::map<Speaker, std::string>& TranscriptFormatter::englishLabels() {
    static const std::map<Speaker, std::string> labels{{Speaker::me, "Me"}, {Speaker::others, "Others"}};
    return labels;
}

TranscriptFormatter TranscriptFormatter::polish(MeetingSpeakers speakers) {
    return {polishLabels(), false, std::move(speakers), SpeakerSection::Labels::polish()};
}

TranscriptFormatter TranscriptFormatter::english(MeetingSpeakers speakers) {
    return {englishLabels(), false, std::move(speakers), SpeakerSection::Labels::english()};
}

const TranscriptFormatter::ExportLabels& TranscriptFormatter::ExportLabels::polish() {
    static const ExportLabels labels{"Start", "Koniec", "Transkrypcja"};
    return labels;
}

const TranscriptFormatter::ExportLabels& TranscriptFormatter::ExportLabels::english() {
    static const ExportLabels labels{"Start", "End", "Transcript"};
    return labels;
}

std::string TranscriptFormatter::timestamp(double seconds) {
    const std::int64_t total = platform::numbers::truncated(std::max(0.0, seconds)).value_or(0);
    return fmt::format("{:02}:{:02}:{:02}", total / 3600, total % 3600 / 60, total % 60);
}

std::string TranscriptFormatter::label(Speaker speaker, std::optional<int> number) const {
    if (speaker == Speaker::others && number) {
        const auto name = speakers.names.find(*number);
        return name != speakers.names.end() ? name->second : fmt::format("{} {}", section.speaker, *number);
    }
    const auto label = labels.find(speaker);
    return label != labels.end() ? label->second : std::string(rawValue(speaker));
}

std::vector<std::string> TranscriptFormatter::lines(const Segment& segment) const {
    const std::string prefix = includeIds ? fmt::format("#{} ", segment.id) : "";
    std::vector<std::string> lines;
    for (const MeetingSpeakers::Piece& piece : speakers.pieces(segment))
        lines.push_back(fmt::format("{}[{}] {}: {}", prefix, timestamp(piece.start),
                                    label(segment.speaker, piece.speaker), piece.text));
    return lines;
}

std::string TranscriptFormatter::line(const Segment& segment) const {
    return platform::text::joined(lines(segment), "\n");
}

std::string TranscriptFormatter::text(const std::vector<Segment>& segments) const {
    std::vector<std::string> lines;
    for (const Segment& segment : segments) lines.push_back(line(segment));
    return platform::text::joined(lines, "\n");
}

std::string TranscriptFormatter::markdown(const Meeting& meeting, const std::vector<Segment>& segments,
                                          const ExportLabels& exportLabels) const {
    const auto dateLine = [](const std::string& label, platform::Date date) {
        return "- " + label + ": " + platform::calendar::format(date, "yyyy-MM-ddTHH:mm:ss") + "\n";
    };
    std::string text = "# " + meeting.title + "\n\n" + dateLine(exportLabels.start, meeting.startedAt);
    if (meeting.endedAt) text += dateLine(exportLabels.end, *meeting.endedAt);
    text += "\n## " + exportLabels.transcript + "\n\n";
    std::vector<std::string> items;
    for (const Segment& segment : segments)
        for (const std::string& line : lines(segment)) items.push_back("- " + line);
    text += platform::text::joined(items, "\n") + "\n";
    if (const auto summaries = speakers.summaries(segments); !summaries.empty())
        text += "\n" + SpeakerSection::markdown(summaries, speakers.names, section);
    return text;
}

} // namespace lavena
