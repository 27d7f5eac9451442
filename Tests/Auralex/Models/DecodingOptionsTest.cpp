#include "Auralex/Models/DecodingOptions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;
using platform::Json;
using platform::JsonError;
using testing::ElementsAre;

namespace {

Json with(Json json, const std::string& key, Json value) {
    json.set(key, std::move(value));
    return json;
}

Json without(const Json& json, const std::string& key) {
    Json::Object members = *json.object();
    std::erase_if(members, [&](const Json::Member& member) { return member.first == key; });
    return members;
}

} // namespace

TEST(DecodingOptionsTest, WritesItsDefaultsAsJson) {
    EXPECT_EQ(
        DecodingOptions().toJson().write(),
        R"({"verbose":false,"task":{"transcribe":{}},"temperature":0,"temperatureIncrementOnFallback":0.2,)"
        R"("temperatureFallbackCount":5,"sampleLength":224,"topK":5,"usePrefillPrompt":true,)"
        R"("detectLanguage":false,"skipSpecialTokens":false,"withoutTimestamps":false,"wordTimestamps":false,)"
        R"("clipTimestamps":[],"windowClipTime":1,"suppressBlank":false,"suppressTokens":[],)"
        R"("compressionRatioThreshold":2.4,"logProbThreshold":-1,"firstTokenLogProbThreshold":-1.5,)"
        R"("noSpeechThreshold":0.6,"concurrentWorkerCount":16})");
    EXPECT_TRUE(DecodingOptions{.usePrefillPrompt = false}.detectLanguage);
    EXPECT_FALSE((DecodingOptions{.usePrefillPrompt = false, .detectLanguage = false}).detectLanguage);
}

TEST(DecodingOptionsTest, ReadsWhatItWroteAndRequiresAllKeys) {
    DecodingOptions options{.task = DecodingTask::translate, .language = "pl", .clipTimestamps = {1, 2.5f}};
    options.promptTokens = {5, 6};
    options.noSpeechThreshold.reset();
    options.chunkingStrategy = ChunkingStrategy::vad;
    const Json json = options.toJson();
    EXPECT_EQ(DecodingOptions::fromJson(Json::parse(json.write())), options);

    for (const char* key : {"concurrentWorkerCount", "detectLanguage", "suppressTokens", "task"})
        EXPECT_THROW(DecodingOptions::fromJson(without(json, key)), JsonError) << key;
    EXPECT_THROW(DecodingOptions::fromJson(with(json, "topK", 1.5)), JsonError);
    EXPECT_THROW(DecodingOptions::fromJson(with(json, "chunkingStrategy", "VAD")), JsonError);
    EXPECT_EQ(DecodingOptions::fromJson(with(json, "task", Json::parse(R"({"translate":{"x":1}})"))),
              options);
    for (const char* task : {R"({"transcribe":{},"translate":{}})", "{}", R"({"sing":{}})"}) {
        try {
            DecodingOptions::fromJson(with(json, "task", Json::parse(task)));
            ADD_FAILURE() << task;
        } catch (const JsonError& error) {
            EXPECT_STREQ(error.what(), "Invalid number of keys found, expected one.");
        }
    }
}

TEST(DecodingOptionsTest, ThresholdsDecideWhetherToDecodeAgain) {
    const DecodingOptions options;
    struct {
        bool firstToken;
        float noSpeech, ratio, logProb;
        std::optional<DecodingFallback> verdict;
    } const cases[] = {
        {true, 0.9f, 3, -2, DecodingFallback{true, "firstTokenLogProbThreshold"}},
        {false, 0.9f, 3, -2, DecodingFallback{false, "silence"}},
        {false, 0.6f, 3, -2, DecodingFallback{true, "compressionRatioThreshold"}},
        {false, 0.6f, 2.4f, -1.01f, DecodingFallback{true, "logProbThreshold"}},
        {false, 0.6f, 2.4f, -1, std::nullopt},
        {false, NAN, NAN, NAN, std::nullopt},
    };
    for (const auto& c : cases)
        EXPECT_EQ(DecodingFallback::judge(options, c.firstToken, c.noSpeech, c.ratio, c.logProb), c.verdict);

    DecodingOptions lax;
    lax.noSpeechThreshold = lax.compressionRatioThreshold = lax.logProbThreshold = std::nullopt;
    EXPECT_EQ(DecodingFallback::judge(lax, false, 1, 9, -9), std::nullopt);
}

TEST(DecodingOptionsTest, ConvertsClipsToSamples) {
    const auto clips = [](std::vector<float> seconds) {
        return DecodingOptions{.clipTimestamps = std::move(seconds)}.prepareSeekClips(320'000);
    };
    EXPECT_THAT(clips({}), ElementsAre(SeekClip{0, 320'000}));
    EXPECT_THAT(clips({2.5f}), ElementsAre(SeekClip{40'000, 320'000}));
    EXPECT_THAT(clips({1, 3, 10}), ElementsAre(SeekClip{16'000, 48'000}, SeekClip{160'000, 320'000}));
}
