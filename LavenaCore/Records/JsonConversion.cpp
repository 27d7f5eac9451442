#include "LavenaCore/Records/JsonConversion.h"

#include "Platform/Json/Json.h"

namespace lavena {

namespace {

constexpr double secondsFrom1970To2001 = 978307200; ///< the file format counts from 2001

} // namespace

double jsonSeconds(platform::Date date) { return date.secondsSince1970 - secondsFrom1970To2001; }
platform::Date dateFromJsonSeconds(double seconds) { return {seconds + secondsFrom1970To2001}; }

platform::Json toJson(const Meeting& meeting) {
    auto json = platform::Json::object({
        {"id", meeting.id},
        {"title", meeting.title},
        {"startedAt", jsonSeconds(meeting.startedAt)},
    });
    if (meeting.endedAt) json.set("endedAt", jsonSeconds(*meeting.endedAt));
    return json;
}

Meeting meetingFromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    Meeting meeting{record.required<std::int64_t>("id"), record.required<std::string>("title"),
                    dateFromJsonSeconds(record.required<double>("startedAt"))};
    if (auto seconds = record.optional<double>("endedAt")) meeting.endedAt = dateFromJsonSeconds(*seconds);
    return meeting;
}

platform::Json toJson(const Segment& segment) {
    return platform::Json::object({
        {"id", segment.id},
        {"meetingId", segment.meetingId},
        {"start", segment.start},
        {"end", segment.end},
        {"speaker", rawValue(segment.speaker)},
        {"text", segment.text},
    });
}

Segment segmentFromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    const auto speaker = speakerWithRawValue(record.required<std::string>("speaker"));
    if (!speaker)
        throw platform::JsonError(platform::JsonError::Case::wrongType, "speaker", "speaker is unknown");
    return {record.required<std::int64_t>("id"),
            record.required<std::int64_t>("meetingId"),
            record.required<double>("start"),
            record.required<double>("end"),
            *speaker,
            record.required<std::string>("text")};
}

platform::Json toJson(const TimedWord& word) {
    return platform::Json::object({{"w", word.text}, {"s", word.start}, {"e", word.end}});
}

TimedWord timedWordFromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    return {record.required<std::string>("w"), record.required<double>("s"), record.required<double>("e")};
}

} // namespace lavena
