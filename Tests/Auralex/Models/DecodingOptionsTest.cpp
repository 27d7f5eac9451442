#include "Auralex/Models/DecodingOptions.h"

#include "Tests/Support/Failure.h"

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
    // There must be exactly one known task. Unknown ones like "sing" aren't counted.
    for (const char* task : {R"({"transcribe":{},"translate":{}})", "{}", R"({"sing":{}})"}) {
        const Json invalid = with(json, "task", Json::parse(task));
        EXPECT_EQ(test::failure<JsonError>([&] { DecodingOptions::fromJson(invalid); }),
                  "Invalid number of keys found, expected one.");
    }
}

TEST(DecodingOptionsTest, ThresholdsDecideWhetherToDecodeAgain) {
    // The first token is checked first, then the three numbers, whose limits are 0.6, 2.4 and -1.
    const DecodingOptions options;
    struct {
        bool isFirstTokenTooUnlikely;
        float noSpeechProb, compressionRatio, avgLogProb;
        std::optional<DecodingFallback> verdict; ///< whether to decode again, and why
    } const cases[] = {
        {true, 0.9f, 3, -2, DecodingFallback{true, "firstTokenLogProbThreshold"}},
        {false, 0.9f, 3, -2, DecodingFallback{false, "silence"}},
        {false, 0.6f, 3, -2, DecodingFallback{true, "compressionRatioThreshold"}},
        {false, 0.6f, 2.4f, -1.01f, DecodingFallback{true, "logProbThreshold"}},
        {false, 0.6f, 2.4f, -1, std::nullopt},
        {false, NAN, NAN, NAN, std::nullopt},
    };
    for (const auto& [isFirstTokenTooUnlikely, noSpeechProb, compressionRatio, avgLogProb, verdict] : cases)
        EXPECT_EQ(DecodingFallback::judge(options, isFirstTokenTooUnlikely, noSpeechProb, compressionRatio,
                                          avgLogProb),
                  verdict);

    DecodingOptions withoutLimits;
    withoutLimits.noSpeechThreshold = withoutLimits.compressionRatioThreshold =
        withoutLimits.logProbThreshold = std::nullopt;
    EXPECT_EQ(DecodingFallback::judge(withoutLimits, /*isFirstTokenTooUnlikely=*/false, /*noSpeechProb=*/1,
                                      /*compressionRatio=*/9, /*avgLogProb=*/-9),
              std::nullopt);
}

TEST(DecodingOptionsTest, ConvertsClipsToSamples) {
    constexpr std::int64_t second = 16'000, audioLength = 20 * second;
    const auto clips = [](std::vector<float> seconds) {
        return DecodingOptions{.clipTimestamps = std::move(seconds)}.prepareSeekClips(audioLength);
    };
    EXPECT_THAT(clips({}), ElementsAre(AudioClip{0, audioLength}));
    EXPECT_THAT(clips({2.5f}), ElementsAre(AudioClip{40'000, audioLength}));
    EXPECT_THAT(clips({1, 3, 10}),
                ElementsAre(AudioClip{second, 3 * second}, AudioClip{10 * second, audioLength}));
}
