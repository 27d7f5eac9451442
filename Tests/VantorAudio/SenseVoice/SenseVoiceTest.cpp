#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/SenseVoice/SenseVoiceManager.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

using namespace vantor;
using scripted::Array;
using SenseVoiceTagScoring::Candidate;
using SenseVoiceTagScoring::Candidates;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

const TokenPieces vocabulary{{7, "▁a"},       {9, "b"},          {10, "<|en|>"},
                             {12, "<||>"},    {13, "<|itn|>"},   {14, "<|withitn|>"},
                             {20, "<|zh|>"},  {30, "<|HAPPY|>"}, {31, "<|SAD|>"},
                             {32, "<|BGM|>"}, {33, "<|Speech|>"}};

/// Simulates SenseVoice by the best token of each frame: four for the tags, then one per 960 samples.
struct ScriptedSenseVoice {
    std::vector<int> best;
    std::vector<std::int64_t> accepted = {300, 100, 300};
    std::vector<std::int64_t> given = {}; ///< number of frames, with and without padding
    bool isBroken = false;

    SenseVoiceManager manager() {
        using scripted::int32;
        const scripted::Ports ports{{"speech", {{1, -1, 560}}},
                                    {"speech_lengths", {{1}, int32}},
                                    {"language", {{1}, int32}},
                                    {"textnorm", {{1}, int32}}};
        const platform::MLModel encoder =
            scripted::model(ports, [this](const scripted::Given& input) -> scripted::Answer {
                const Array speech = input.at("speech");
                given = {speech.shape()[1], std::int64_t(input.at("speech_lengths")[0])};
                EXPECT_EQ((speech[{0, given[1] - 1, 559}]), 16'384);
                EXPECT_TRUE((given[0] == given[1] || speech[{0, given[1], 0}] == 0));
                EXPECT_EQ(input.at("language")[0], 0);
                EXPECT_EQ(input.at("textnorm")[0], 15);
                const Array scores = scripted::scores(best, 40);
                if (isBroken) scores.fill(NAN);
                return {{"ctc_logits", scores}};
            });
        platform::MLModelDescription description = scripted::description(ports);
        for (const std::int64_t frames : accepted)
            description.inputDescriptionsByName["speech"].multiArrayConstraint->enumeratedShapes.push_back(
                {1, frames, 560});
        return SenseVoiceManager(
            {scripted::model({{"waveform", {{1, -1}}}},
                             [](const scripted::Given& input) -> scripted::Answer {
                                 const Array sound = input.at("waveform");
                                 const Array features({1, sound.count() / 960, 560}, scripted::float32);
                                 features.fill(sound[0]);
                                 return {{"features", features}};
                             }),
             {description, [encoder](const platform::MLFeatureProvider& input, const auto*,
                                     const auto& options) { return encoder.prediction(input, options); }},
             vocabulary});
    }
};

std::vector<float> sound(std::size_t frames) { return std::vector<float>(frames * 960, 0.5f); }

} // namespace

TEST(SenseVoiceTest, ReturnsTextAndTags) {
    ScriptedSenseVoice voice;
    const struct {
        std::vector<int> best;
        std::string text;
        std::vector<std::string> tags;
        std::optional<std::string> language;
    } cases[] = {
        {{10, 30, 33, 14, 7, 7, 0, 7, 9, 9, 9}, "a ab", {"en", "HAPPY", "Speech", "withitn"}, "en"},
        {{30, 10, 33, 12}, "", {"HAPPY", "en", "Speech", ""}, "en"},
        {{30, 0, 0, 0, 9}, "b", {"HAPPY"}, "HAPPY"},
        {{0, 0, 0, 0, 7, 0, 0, 0, 0, 0, 9},
         "a",
         {},
         std::nullopt}, // the last frame is silence past the end of the sound
    };
    for (const auto& [best, text, tags, language] : cases) {
        voice.best = best;
        const SenseVoiceTranscription result = voice.manager().transcribeDetailed(sound(6));
        EXPECT_EQ(result.text, text);
        EXPECT_EQ(result.tags, tags);
        EXPECT_EQ(result.language, language);
        ASSERT_THAT(result.scores.emotion, SizeIs(2));
    }
    voice.best = {10, 31, 32, 0};
    const SenseVoiceTranscription moody = voice.manager().transcribeDetailed(sound(6));
    EXPECT_EQ(moody.emotion()->tag, "SAD");
    EXPECT_EQ(moody.event()->tag, "BGM");
    EXPECT_NEAR(moody.event()->probability, 1 / (1 + std::exp(-1.0)), 1e-6);
    voice.best = {10, 31};
    EXPECT_EQ(voice.manager().transcribeDetailed(sound(6)).emotion(), std::nullopt);
    EXPECT_EQ(voice.manager().transcribe(std::vector<float>()), "");
    voice.isBroken = true;
    EXPECT_THROW(voice.manager().transcribe(sound(6)), ASRError);
}

TEST(SenseVoiceTest, PadsToAcceptedLengths) {
    ScriptedSenseVoice voice{.best = {0}};
    const struct {
        std::vector<std::int64_t> accepted;
        std::size_t frames;
        std::vector<std::int64_t> given;
    } cases[] = {
        {{300, 100, 300}, 250, {300, 250}}, {{300, 100}, 400, {300, 300}}, {{300, 100}, 100, {100, 100}}};
    for (const auto& [accepted, frames, given] : cases) {
        voice.accepted = accepted;
        voice.manager().transcribe(sound(frames));
        EXPECT_EQ(voice.given, given);
    }
    platform::MLModelDescription anySize = scripted::description({{"speech", {{1, 77, 560}}}});
    EXPECT_THAT(SenseVoiceManager::acceptedFrameCounts({anySize, {}}), ElementsAre(77));
    anySize.inputDescriptionsByName["speech"].multiArrayConstraint->sizeRanges = {
        {1, 1}, {1, 2000}, {560, 560}};
    EXPECT_THAT(SenseVoiceManager::acceptedFrameCounts({anySize, {}}),
                ElementsAre(128, 256, 512, 1024, 1800));
}

TEST(SenseVoiceTest, ScoresTagsWithinTheirCategory) {
    const Candidates candidates(vocabulary);
    EXPECT_THAT(candidates.language, ElementsAre(Candidate{10, "en"}, Candidate{20, "zh"}));
    EXPECT_THAT(candidates.emotion, ElementsAre(Candidate{30, "HAPPY"}, Candidate{31, "SAD"}));
    EXPECT_THAT(candidates.event, ElementsAre(Candidate{33, "Speech"}, Candidate{32, "BGM"}));

    const std::vector<Candidate> three{{2, "x"}, {0, "y"}, {1, "z"}};
    const float infinite = std::numeric_limits<float>::infinity();
    const auto score = [&](const std::vector<float>& scores) {
        return SenseVoiceTagScoring::score(scores, three);
    };
    EXPECT_THAT(score({1, -infinite, 1}),
                ElementsAre(SenseVoiceTagScore{"x", 0.5f}, SenseVoiceTagScore{"y", 0.5f}));
    EXPECT_THAT(score({500, NAN}), ElementsAre(SenseVoiceTagScore{"y", 1}));
    EXPECT_THAT(score({infinite}), IsEmpty());
}
