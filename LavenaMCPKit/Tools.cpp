#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaMCPKit/MCPServer.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

namespace lavena {

namespace {

using platform::calendar::iso8601;

std::string describe(MCPServer::ToolError::Case kind, std::string_view detail) {
    using Case = MCPServer::ToolError::Case;
    switch (kind) {
    case Case::meetingNotFound:
        return fmt::format("Nie ma spotkania o id {}.", detail);
    case Case::missingArgument:
        return fmt::format("Brak argumentu {}.", detail);
    case Case::noMeetings:
        return "Brak spotkań w bazie Lavena.";
    case Case::unknownTool:
        break;
    }
    return "unknown tool";
}

std::optional<double> number(const JSONValue& arguments, std::string_view name) {
    const JSONValue* argument = arguments.find(name);
    return argument ? argument->doubleValue() : std::nullopt;
}

std::optional<std::int64_t> integer(const JSONValue& arguments, std::string_view name) {
    const JSONValue* argument = arguments.find(name);
    return argument ? argument->intValue() : std::nullopt;
}

std::int64_t limit(const JSONValue& arguments, std::int64_t fallback, std::int64_t highest) {
    return std::clamp<std::int64_t>(integer(arguments, "limit").value_or(fallback), 1, highest);
}

} // namespace

MCPServer::ToolError::ToolError(Case kind, std::string_view detail)
    : Error(describe(kind, detail)), kind(kind) {}

const JSONValue& MCPServer::tools() {
    static const JSONValue tools = JSONValue::parse(R"json([
        {
            "name": "list_meetings",
            "description": "Lista spotkań zapisanych w Laveni, od najnowszego. Zwraca id, tytuł, czas rozpoczęcia i czy spotkanie trwa.",
            "inputSchema": {
                "type": "object",
                "properties": {
                    "limit": {"type": "integer", "minimum": 1, "maximum": 100, "description": "Ile spotkań zwrócić (domyślnie 10)."}
                },
                "additionalProperties": false
            },
            "annotations": {"readOnlyHint": true}
        },
        {
            "name": "get_transcript",
            "description": "Transkrypcja spotkania. Bez meeting_id zwraca spotkanie trwające albo ostatnie. Każda linia: #id [hh:mm:ss] mówca: tekst. Przy kolejnych wywołaniach podaj after_segment_id, żeby dostać tylko nowe wypowiedzi.",
            "inputSchema": {
                "type": "object",
                "properties": {
                    "meeting_id": {"type": "integer", "description": "Id spotkania z list_meetings."},
                    "after_segment_id": {"type": "integer", "description": "Zwróć tylko wypowiedzi o id większym niż to."},
                    "last_minutes": {"type": "number", "minimum": 0, "description": "Tylko ostatnie N minut spotkania."}
                },
                "additionalProperties": false
            },
            "annotations": {"readOnlyHint": true}
        },
        {
            "name": "search_transcripts",
            "description": "Szuka frazy (bez rozróżniania wielkości liter) w wypowiedziach. Bez meeting_id przeszukuje wszystkie spotkania.",
            "inputSchema": {
                "type": "object",
                "properties": {
                    "query": {"type": "string", "minLength": 1},
                    "meeting_id": {"type": "integer"},
                    "limit": {"type": "integer", "minimum": 1, "maximum": 200}
                },
                "required": ["query"],
                "additionalProperties": false
            },
            "annotations": {"readOnlyHint": true}
        }
    ])json");
    return tools;
}

std::string MCPServer::callTool(std::string_view name, const JSONValue& arguments) {
    if (name == "list_meetings") return listMeetings(arguments);
    if (name == "get_transcript") return getTranscript(arguments);
    if (name == "search_transcripts") return searchTranscripts(arguments);
    throw ToolError(ToolError::Case::unknownTool);
}

// The answers are in Polish, like the tools' descriptions above.

std::string MCPServer::listMeetings(const JSONValue& arguments) {
    std::vector<std::string> lines;
    for (const Meeting& meeting : store_.meetings(limit(arguments, /*fallback=*/10, /*highest=*/100)))
        lines.push_back(fmt::format("id={} | {} | start {} | {}", meeting.id, meeting.title,
                                    iso8601(meeting.startedAt),
                                    meeting.endedAt ? "zakończone " + iso8601(*meeting.endedAt) : "trwa"));
    if (lines.empty()) return ToolError(ToolError::Case::noMeetings).what(); // an empty list is no failure
    return platform::text::joined(lines, "\n");
}

std::string MCPServer::getTranscript(const JSONValue& arguments) {
    const auto meetingId = integer(arguments, "meeting_id");
    const auto meeting = meetingId ? store_.meeting(*meetingId) : store_.currentOrLatestMeeting();
    if (!meeting && meetingId) throw ToolError(ToolError::Case::meetingNotFound, std::to_string(*meetingId));
    if (!meeting) throw ToolError(ToolError::Case::noMeetings);

    const auto afterId = integer(arguments, "after_segment_id");
    auto segments = store_.segments(meeting->id, afterId.value_or(0));
    if (const auto minutes = number(arguments, "last_minutes"); minutes && !segments.empty()) {
        const double from = segments.back().end - 60 * *minutes;
        std::erase_if(segments, [from](const Segment& segment) { return segment.end < from; });
    }
    std::string answer =
        fmt::format("Spotkanie id={}: {} (start {}, {})\n", meeting->id, meeting->title,
                    iso8601(meeting->startedAt), meeting->isOngoing() ? "trwa" : "zakończone");
    if (segments.empty()) return answer + "Brak nowych wypowiedzi.";

    // The answer has as many utterances as fit, but at least one. If the client has named the last segment
    // that it knows, the answer continues from there. Otherwise it has the newest utterances.
    const bool isContinuation = afterId.has_value();
    if (!isContinuation) std::reverse(segments.begin(), segments.end()); // the newest comes first
    TranscriptFormatter formatter = formatter_;
    formatter.speakers = store_.speakers(meeting->id, /*shown=*/&segments);
    std::vector<std::string> entries;
    std::int64_t characters = 0;
    for (const Segment& segment : segments) {
        std::string entry = formatter.line(segment);
        // The line feed after the entry counts, too.
        characters += static_cast<std::int64_t>(platform::text::characterCount(entry)) + 1;
        if (characters > maxResultCharacters && !entries.empty()) break;
        entries.push_back(std::move(entry));
    }
    const std::size_t dropped = segments.size() - entries.size();
    const Segment& newest = isContinuation ? segments[entries.size() - 1] : segments.front();
    if (!isContinuation) std::reverse(entries.begin(), entries.end());

    if (dropped > 0 && isContinuation)
        answer += fmt::format("Uwaga: zostało {} nowszych wypowiedzi (limit długości odpowiedzi). Następne "
                              "pobierz z after_segment_id={}.\n",
                              dropped, newest.id);
    else if (dropped > 0)
        answer += fmt::format("Uwaga: pominięto {} najstarszych wypowiedzi (limit długości odpowiedzi). Od "
                              "początku przeczytasz spotkanie z after_segment_id=0.\n",
                              dropped);
    answer += fmt::format("Ostatnia wypowiedź: #{}\n\n", newest.id);
    return answer + platform::text::joined(entries, "\n");
}

std::string MCPServer::searchTranscripts(const JSONValue& arguments) {
    const std::string* query = arguments.findText("query");
    if (!query || query->empty()) throw ToolError(ToolError::Case::missingArgument, "query");

    const auto hits = store_.search(*query, integer(arguments, "meeting_id"),
                                    limit(arguments, /*fallback=*/50, /*highest=*/200));
    if (hits.empty()) return fmt::format("Brak wyników dla „{}”.", *query);

    std::map<std::int64_t, TranscriptFormatter> formatters; // by meeting id
    std::vector<std::string> lines;
    for (const Segment& hit : hits) {
        const auto [entry, isNew] = formatters.try_emplace(hit.meetingId, formatter_);
        // A long meeting has many words with speakers. Only those of the hits are read.
        if (isNew) entry->second.speakers = store_.speakers(hit.meetingId, /*shown=*/&hits);
        for (const std::string& line : entry->second.lines(hit))
            lines.push_back(fmt::format("spotkanie {} {}", hit.meetingId, line));
    }
    return platform::text::joined(lines, "\n");
}

} // namespace lavena
