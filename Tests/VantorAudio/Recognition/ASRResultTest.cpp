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

const ASRPerformanceMetrics metrics{.preprocessorTime = 0.0123,
                                    .encoderTime = 0.5,
                                    .decoderTime = 0.25,
                                    .totalProcessingTime = 0.7873,
                                    .rtfx = 12.345f,
                                    .peakMemoryMB = 512};

TEST(ASRResult, StoresOnlyPresentFields) {
    const ASRResult plain{.text = "hello", .confidence = 0.5f, .duration = 3, .processingTime = 0.25};
    EXPECT_EQ(plain.toJson().write(),
              R"({"text":"hello","confidence":0.5,"duration":3,"processingTime":0.25})");
    EXPECT_EQ(ASRResult::fromJson(plain.toJson()), plain);

    ASRResult full = plain;
    full.tokenTimings = {
        {.token = " hello", .tokenId = 7, .startTime = 0.08, .endTime = 0.16, .confidence = 0.9f}};
    full.performanceMetrics = metrics;
    const std::vector<std::string> detectedTerms{"Jello", "Jelly"}, appliedTerms{"Jello"};
    const std::vector<RescoringResult> replacements{
        {.originalWord = "hello",
         .originalScore = -4.5f,
         .replacementWord = "jello",
         .replacementScore = -3.25f,
         .shouldReplace = true,
         .reason = "scores"},
        {.originalWord = "a", .originalScore = -1, .reason = "b"}};
    full = full.withRescoring("jello", detectedTerms, appliedTerms, replacements);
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
    EXPECT_EQ((ASRResult{.duration = 0.3, .processingTime = 0.7}.rtfx()), 0.3f / 0.7f);
    EXPECT_TRUE(std::isinf(ASRResult{.duration = 1, .processingTime = 0}.rtfx()));
}

TEST(ASRPerformanceMetrics, SummaryRounds) {
    EXPECT_EQ(metrics.summary(), "Performance Metrics:\n- Preprocessor: 0.012s\n- Encoder: 0.500s\n"
                                 "- Decoder: 0.250s\n- Total: 0.787s\n- RTFx: 12.3x real-time\n"
                                 "- Peak Memory: 512.0 MB\n- GPU Utilization: N/A");
    ASRPerformanceMetrics withGPU = metrics;
    withGPU.gpuUtilization = 37.26f;
    EXPECT_THAT(withGPU.summary(), testing::EndsWith("\n- GPU Utilization: 37.3%"));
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
            tokens.push_back({.token = text, .startTime = start, .endTime = start + 0.5});
        }
        EXPECT_EQ(buildWordTimings(tokens), expected.words) << testing::PrintToString(expected.tokens);
    }
}

TEST(ASRConstants, CountFrames) {
    // A frame has 1280 samples. The last one may be incomplete.
    for (const auto& [samples, frames] : {std::pair(0, 0), {1, 1}, {1280, 1}, {1281, 2}, {240'000, 188}})
        EXPECT_EQ(ASRConstants::calculateEncoderFrames(samples), frames);
    EXPECT_EQ(ASRConstants::minimumRequiredSamples(/*sampleRate=*/16000), 4800) << "0.3 s";
}

TEST(ASRConstants, FindPunctuationInAVocabulary) {
    // The start of a word may be marked before the punctuation, but only once.
    EXPECT_THAT(ASRConstants::punctuationTokenIds(
                    {{5, "▁."}, {6, "?"}, {7, "▁▁."}, {8, " !"}, {9, "a."}, {10, "。"}, {11, ""}}),
                ElementsAre(5, 6, 8, 10));
}

TEST(TextNormalizer, ReturnsTextsUnchanged) {
    // It has no engine that could apply rules, so it only warns.
    int warnings = 0;
    const platform::LogCapture capture([&](const auto&) { ++warnings; });
    const TextNormalizer& normalizer = TextNormalizer::shared();
    normalizer.addRule("twenty one", "21");
    EXPECT_EQ(warnings, 1);
    EXPECT_EQ(normalizer.ruleCount(), 0);
    EXPECT_EQ(normalizer.normalizeSentence("twenty one", /*maxSpanTokens=*/16), "twenty one");
    const ASRResult result{.text = "twenty one", .confidence = 1, .duration = 2, .processingTime = 3};
    EXPECT_EQ(normalizer.normalize(result), result);
}
