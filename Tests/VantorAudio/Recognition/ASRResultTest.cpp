#include "VantorAudio/Recognition/ASRResult.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Log.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/TextNormalizer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace vantor;
using platform::Json;
using testing::ElementsAre;

TEST(ASRResult, StoresOnlyPresentFields) {
    const ASRResult plain{"hello", 0.5f, 3, 0.25};
    EXPECT_EQ(plain.toJson().write(),
              R"({"text":"hello","confidence":0.5,"duration":3,"processingTime":0.25})");
    EXPECT_EQ(ASRResult::fromJson(plain.toJson()), plain);

    ASRResult full = plain;
    full.tokenTimings = {{" hello", 7, 0.08, 0.16, 0.9f}};
    full.performanceMetrics = {0.0123, 0.5, 0.25, 0.7873, 12.345f, 512, {}};
    full = full.withRescoring(
        "jello", {{"Jello", "Jelly"}}, {{"Jello"}},
        {{{"hello", -4.5f, "jello", -3.25f, true, "scores"}, {"a", -1, {}, {}, false, "b"}}});
    EXPECT_EQ(full.tokenTimings->size(), 1u);
    const Json json = full.toJson();
    EXPECT_EQ(json.find("ctcReplacements")->array()->at(1).write(),
              R"({"originalWord":"a","originalScore":-1,"shouldReplace":false,"reason":"b"})");
    EXPECT_EQ(ASRResult::fromJson(Json::parse(json.write())), full);

    for (const char* key : {"text", "duration"}) {
        Json without = plain.toJson();
        std::erase_if(*without.object(), [&](const Json::Member& member) { return member.first == key; });
        EXPECT_THROW(ASRResult::fromJson(without), platform::JsonError) << key;
    }
}

TEST(ASRResult, SpeedIsMeasuredInSinglePrecision) {
    EXPECT_EQ((ASRResult{"", 1, 0.3, 0.7}.rtfx()), 0.3f / 0.7f);
    EXPECT_TRUE(std::isinf(ASRResult{"", 1, 1, 0}.rtfx()));
}

TEST(ASRPerformanceMetrics, SummaryRounds) {
    ASRPerformanceMetrics metrics{0.0123, 0.5, 0.25, 0.7873, 12.345f, 512, {}};
    EXPECT_EQ(metrics.summary(), "Performance Metrics:\n- Preprocessor: 0.012s\n- Encoder: 0.500s\n"
                                 "- Decoder: 0.250s\n- Total: 0.787s\n- RTFx: 12.3x real-time\n"
                                 "- Peak Memory: 512.0 MB\n- GPU Utilization: N/A");
    metrics.gpuUtilization = 37.26f;
    EXPECT_THAT(metrics.summary(), testing::EndsWith("\n- GPU Utilization: 37.3%"));
}

TEST(WordTimings, JoinTokens) {
    struct Case {
        std::vector<std::string> tokens;
        std::vector<WordTiming> words;
    };
    // Token i lasts from i to i + 0.5.
    const std::vector<Case> cases{
        {{}, {}},
        {{"<blank>", "<pad>", ""}, {}},
        {{" he", "llo", " world"}, {{"hello", 0, 1.5}, {"world", 2, 2.5}}},
        {{"▁he", "<blank>", "llo", "▁world", "."}, {{"hello", 0, 2.5}, {"world.", 3, 4.5}}},
        {{"llo", "▁", "▁", "x"}, {{"llo", 0, 0.5}, {"x", 3, 3.5}}},
    };
    for (const Case& expected : cases) {
        std::vector<TokenTiming> tokens;
        for (const std::string& text : expected.tokens) {
            const double start = double(tokens.size());
            tokens.push_back({text, 1, start, start + 0.5, 1});
        }
        EXPECT_EQ(buildWordTimings(tokens), expected.words) << testing::PrintToString(expected.tokens);
    }
}

TEST(ASRConstants, CountFramesAndFindPunctuation) {
    for (const auto& [samples, frames] : {std::pair(0, 0), {1, 1}, {1280, 1}, {1281, 2}, {240'000, 188}})
        EXPECT_EQ(ASRConstants::calculateEncoderFrames(samples), frames);
    EXPECT_EQ(ASRConstants::minimumRequiredSamples(16000), 4800);
    EXPECT_THAT(ASRConstants::punctuationTokenIds(
                    {{5, "▁."}, {6, "?"}, {7, "▁▁."}, {8, " !"}, {9, "a."}, {10, "。"}, {11, ""}}),
                ElementsAre(5, 6, 8, 10));
}

TEST(TextNormalizer, ReturnsTextsUnchanged) {
    int warnings = 0;
    const platform::LogCapture capture([&](const auto&) { ++warnings; });
    const TextNormalizer& normalizer = TextNormalizer::shared();
    normalizer.addRule("twenty one", "21");
    EXPECT_EQ(warnings, 1);
    EXPECT_EQ(normalizer.ruleCount(), 0);
    EXPECT_EQ(normalizer.normalizeSentence("twenty one", 16), "twenty one");
    EXPECT_EQ(normalizer.normalize(ASRResult{"twenty one", 1, 2, 3}), (ASRResult{"twenty one", 1, 2, 3}));
}
