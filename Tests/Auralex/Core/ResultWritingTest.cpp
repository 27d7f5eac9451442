#include "Auralex/Core/ResultWriting.h"

#include "Platform/System/Files.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;

TEST(ResultWritingTest, TruncatesTimesInSinglePrecision) {
    struct {
        float seconds;
        bool alwaysIncludeHours;
        const char* text;
    } const cases[] = {{2.3f, true, "00:00:02,299"},  {4.02f, true, "00:00:04,019"},
                       {0.5f, true, "00:00:00,500"},  {3725.25f, true, "01:02:05,250"},
                       {12.34f, false, "00:12,340"},  {3600, false, "01:00:00,000"},
                       {INFINITY, false, "00:00,000"}}; // an invalid time counts as 0
    for (const auto& [seconds, alwaysIncludeHours, text] : cases)
        EXPECT_EQ(ResultWriting::formatTime(seconds, alwaysIncludeHours, ","), text);
}

TEST(ResultWritingTest, WritesSubtitlesAndJson) {
    const auto word = [](const char* text, float start) {
        return WordTiming{text, {}, start, start + 0.5f, 1};
    };
    TranscriptionSegment words{.start = 0, .end = 1, .text = " a b"};
    words.words = {word(" a", 0), word(" b", 0.5f)};
    TranscriptionSegment plain{.start = 1, .end = 3600, .text = " c"};
    plain.words.emplace();
    const TranscriptionResult result(" a b c", {words, plain}, "en", {});
    const platform::TemporaryFolder folder;

    const auto srt = WriteSRT(folder.path()).write(result, "my call");
    EXPECT_EQ(srt.get(), "file://" + folder.path().string() + "/my%20call.srt");
    EXPECT_EQ(platform::files::read(folder.path() / "my call.srt"),
              "1\n00:00:00,000 --> 00:00:00,500\n a\n\n"
              "2\n00:00:00,500 --> 00:00:01,000\n b\n\n"
              "3\n00:00:01,000 --> 01:00:00,000\n c\n\n");
    WriteVTT(folder.path()).write(result, "x").get();
    EXPECT_EQ(platform::files::read(folder.path() / "x.vtt"),
              "WEBVTT\n\n00:00.000 --> 00:00.500\n a\n\n00:00.500 --> 00:01.000\n b\n\n"
              "00:01.000 --> 01:00:00.000\n c\n\n");
    WriteJSON(folder.path()).write(result, "x").get();
    const auto json = platform::Json::parse(platform::files::read(folder.path() / "x.json"));
    EXPECT_EQ(TranscriptionResult::fromJson(json)->segments.get(), result.segments.get());

    EXPECT_THROW(WriteSRT(folder.path() / "missing").write(result, "x").get(), platform::FileError);
    const TranscriptionResult broken("", {TranscriptionSegment{.start = NAN}}, "en", {});
    EXPECT_THROW(WriteJSON(folder.path()).write(broken, "x").get(), platform::JsonError);
}
