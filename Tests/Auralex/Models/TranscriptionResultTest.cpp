#include "Auralex/Models/TranscriptionResult.h"

#include "Auralex/Models/WhisperError.h"
#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;
using platform::Json;
using platform::JsonError;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

TranscriptionSegment segment() {
    TokenLogProbs twoTokens(8, -0.25f);
    twoTokens.set(9, -2);
    return {.id = 3,
            .seek = 16'000,
            .start = 1.25f,
            .end = 3,
            .text = " Hi there.",
            .tokens = {7, 8},
            .tokenLogProbs = {TokenLogProbs(7, -0.1f), twoTokens},
            .temperature = 0.2f,
            .avgLogprob = -0.3f,
            .compressionRatio = 1.5f,
            .noSpeechProb = 0.01f,
            .words = std::vector<WordTiming>{{" Hi", {7}, 1.25f, 2, 0.9f}}};
}

TranscriptionSegment saying(const std::string& text, float start, float end,
                            std::vector<std::string> words = {}) {
    TranscriptionSegment result{.start = start, .end = end, .text = text, .tokens = {1, 2, 3}};
    if (!words.empty()) result.words.emplace();
    for (const std::string& word : words) result.words->push_back({.word = word});
    return result;
}

} // namespace

TEST(TranscriptionResultTest, SegmentsSurviveJson) {
    const TranscriptionSegment whole = segment();
    EXPECT_EQ(TranscriptionSegment::fromJson(Json::parse(whole.toJson().write())), whole);
    EXPECT_THAT(whole.toJson().write(), HasSubstr(R"("tokenLogProbs":[{"7":-0.1},{"8":-0.25,"9":-2}])"));

    TranscriptionSegment wordless = whole, empty = whole;
    wordless.words.reset();
    empty.words->clear();
    EXPECT_NE(wordless, empty);
    EXPECT_EQ(wordless.toJson().find("words"), nullptr);
    EXPECT_EQ(TranscriptionSegment::fromJson(wordless.toJson()), wordless);
    EXPECT_EQ(TranscriptionSegment::fromJson(empty.toJson()), empty);

    for (const char* key : {"noSpeechProb", "avgLogprob", "tokenLogProbs"}) {
        Json::Object members = *whole.toJson().object();
        std::erase_if(members, [&](const Json::Member& member) { return member.first == key; });
        EXPECT_THROW(TranscriptionSegment::fromJson(members), JsonError) << key;
    }
    wordless.end = NAN;
    EXPECT_NE(wordless, wordless) << "NaN doesn't even equal itself";
    EXPECT_THROW(wordless.toJson().write(), JsonError);
}

TEST(TranscriptionResultTest, LogProbabilitiesAreEqualInAnyOrder) {
    TokenLogProbs a(/*token=*/1, -1), b(/*token=*/2, -2);
    a.set(2, -2);
    b.set(1, -5);
    EXPECT_NE(a, b);
    b.set(1, -1);
    EXPECT_EQ(a, b);
    EXPECT_EQ(a.size(), 2u);
    EXPECT_EQ(b.find(3), std::nullopt);
}

TEST(TranscriptionResultTest, WritesAll33TimingsAsJson) {
    TranscriptionTimings timings{
        .inputAudioSeconds = 60, .decodingLoop = 0.1, .totalDecodingLoops = 300, .fullPipeline = 6};
    EXPECT_EQ(timings.speedFactor(), 60 / 6.0);
    EXPECT_EQ(timings.realTimeFactor(), 6 / 60.0);
    EXPECT_EQ(timings.tokensPerSecond(), 300 / 6.0);
    const Json json = Json::parse(timings.toJson().write());
    EXPECT_EQ(json.object()->size(), 33u);
    EXPECT_EQ(TranscriptionTimings::fromJson(json), timings);
    Json::Object fewer = *json.object();
    fewer.pop_back();
    EXPECT_THROW(TranscriptionTimings::fromJson(fewer), JsonError);
}

TEST(TranscriptionResultTest, OnlyThePlainStructMayOmitItsSeekTimeInJson) {
    TranscriptionResult result("Hi", {segment()}, "en", {});
    const Json json = Json::parse(result.toJson().write());
    ASSERT_NE(json.find("seekTime"), nullptr);
    EXPECT_TRUE(json.find("seekTime")->isNull());
    EXPECT_EQ(TranscriptionResult::fromJson(json)->seekTime.get(), std::nullopt);

    const TranscriptionResultStruct plain{"Hi", {segment()}, "en", {}, {}};
    EXPECT_EQ(plain.toJson().find("seekTime"), nullptr);
    EXPECT_EQ(TranscriptionResultStruct::fromJson(plain.toJson()), plain);
    EXPECT_THROW(TranscriptionResult::fromJson(plain.toJson()), JsonError);
}

TEST(TranscriptionResultTest, GathersTheWordsOfAllSegments) {
    const TranscriptionResult result(
        "", {saying("", 0, 1, {"a", "b"}), saying("", 1, 2), saying("", 2, 3, {"c"})}, "en", {});
    std::vector<std::string> words;
    for (const WordTiming& word : result.allWords()) words.push_back(word.word);
    EXPECT_THAT(words, ElementsAre("a", "b", "c"));
}

TEST(TranscriptionResultTest, LogsItsSegmentsAndTimings) {
    const TranscriptionTimings timings{.decodingPredictions = 0.5,
                                       .decodingWindowing = 1,
                                       .decodingWordTimestamps = 0.25,
                                       .totalDecodingLoops = 5,
                                       .totalDecodingFallbacks = 2,
                                       .fullPipeline = 10};
    const TranscriptionResult result("", {saying("Hi", 0, 1.5f), saying(" there", 1.5f, 3.25f)}, "en",
                                     timings);
    LogRecorder log;
    result.logSegments();
    EXPECT_THAT(log.texts(),
                ElementsAre("[Segment 0] [0.00 --> 1.50] Hi", "[Segment 1] [1.50 --> 3.25]  there"));

    result.logTimings();
    const std::string report = log.texts().back();
    constexpr int title = 1, stages = 14, separator = 1, totals = 14; // lines
    EXPECT_EQ(1 + std::count(report.begin(), report.end(), '\n'), title + stages + separator + totals);
    EXPECT_TRUE(report.starts_with(
        "---- Transcription Timings ----\nAudio Load:              0.00 ms /      1 runs"));
    EXPECT_THAT(report,
                HasSubstr("\nDecoding:              500.00 ms /      5 runs (  100.00 ms/run)  5.00%\n"));
    EXPECT_THAT(report,
                HasSubstr("\n- Windowing:           750.00 ms /      0 runs (    0.00 ms/run)  7.50%\n"))
        << "without the word timestamps, which have a line of their own";
    EXPECT_THAT(report,
                HasSubstr("\nInference Duration (Global):   10.00 seconds\n- Decoding Loop (Avg/window):  "));
    EXPECT_THAT(report,
                HasSubstr("\nTotal Tokens:                  6\nTokens per Second:             0.50 tok/s\n"));
    EXPECT_TRUE(report.ends_with("\nFallbacks:                     2.0"));
}

TEST(TranscriptionResultTest, ErrorDescriptionAlsoLogsTheError) {
    LogRecorder log;
    const WhisperError error(WhisperError::Case::transcriptionFailed, "Audio samples are nil");
    EXPECT_STREQ(error.what(), "Audio samples are nil");
    EXPECT_TRUE(log.texts().empty()) << "what() logs nothing";
    EXPECT_EQ(error.errorDescription(), "Audio samples are nil");
    EXPECT_THAT(log.texts(), ElementsAre("Audio samples are nil"));
    EXPECT_FALSE(error == WhisperError(WhisperError::Case::decodingFailed, "Audio samples are nil"));
    EXPECT_FALSE(error == WhisperError(WhisperError::Case::transcriptionFailed, "Mel output is nil"));
    EXPECT_TRUE(error == WhisperError(WhisperError::Case::transcriptionFailed, "Audio samples are nil"));
}
