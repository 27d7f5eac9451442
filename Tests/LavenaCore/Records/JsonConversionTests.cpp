#include "LavenaCore/Records/JsonConversion.h"

#include "Platform/Json/Json.h"

#include <gtest/gtest.h>

using namespace lavena;
using platform::Json;

namespace {

TEST(JsonConversionTests, RecordsKeepTheirKeys) {
    constexpr double start2001 = 978307200; // seconds since 1970; the files count from 2001
    Meeting meeting{3, "A", {start2001 + 10.5}};
    EXPECT_EQ(toJson(meeting).write(), R"({"id":3,"title":"A","startedAt":10.5})");
    EXPECT_EQ(meetingFromJson(Json::parse(R"({"id":3,"title":"A","startedAt":10.5,"endedAt":null,"x":1})")),
              meeting);
    meeting.endedAt = platform::Date{start2001 + 11};
    EXPECT_EQ(meetingFromJson(toJson(meeting)), meeting);

    const Segment segment{1, 2, 0.5, 3, Speaker::others, "Hej"};
    EXPECT_EQ(toJson(segment).write(),
              R"({"id":1,"meetingId":2,"start":0.5,"end":3,"speaker":"others","text":"Hej"})");
    EXPECT_EQ(segmentFromJson(toJson(segment)), segment);
    EXPECT_THROW(
        segmentFromJson(Json::parse(R"({"id":1,"meetingId":2,"start":0,"end":3,"speaker":"Me","text":""})")),
        platform::JsonError);

    EXPECT_EQ(toJson(TimedWord{" ty", 1.8, 2}).write(), R"({"w":" ty","s":1.8,"e":2})");
    EXPECT_THROW(timedWordFromJson(Json::parse(R"({"text":"a","start":1,"end":2})")), platform::JsonError);
}

} // namespace
