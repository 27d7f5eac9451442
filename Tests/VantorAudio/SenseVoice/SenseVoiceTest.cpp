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

constexpr int blank = 0, a = 7, b = 9;
constexpr int en = 10, noName = 12, withItn = 14, zh = 20, happy = 30, sad = 31, bgm = 32, speech = 33;
const TokenPieces vocabulary{
    {a, "▁a"},        {b, "b"},         {en, "<|en|>"},         {zh, "<|zh|>"},  {happy, "<|HAPPY|>"},
    {sad, "<|SAD|>"}, {bgm, "<|BGM|>"}, {speech, "<|Speech|>"}, {13, "<|itn|>"}, {withItn, "<|withitn|>"},
    {noName, "<||>"}};

constexpr std::size_t frameLength = 960; ///< in samples
constexpr std::int64_t frameWidth = 560; ///< how many values the front end makes of these
constexpr float level = 0.5f;            ///< of each sample of `sound`
std::vector<float> sound(std::size_t frames) { return std::vector<float>(frames * frameLength, level); }

/// Simulates SenseVoice's networks, for `sound`.
struct ScriptedSenseVoice {
    std::vector<int> tokens; ///< the best token of each frame: four for the tags, then those of the text
    std::vector<std::int64_t> acceptedFrames = {300}; ///< the input lengths that the encoder accepts
    std::int64_t givenFrames = 0, paddedFrames = 0;   ///< the encoder's last input, without and with padding
    bool isBroken = false;

    SenseVoiceManager manager() {
        using scripted::int32;
        const scripted::Ports ports{{"speech", {{1, -1, frameWidth}}},
                                    {"speech_lengths", {{1}, int32}},
                                    {"language", {{1}, int32}},
                                    {"textnorm", {{1}, int32}}};
        const platform::MLModel encoder =
            scripted::model(ports, [this](const scripted::Given& input) -> scripted::Answer {
                const Array features = input.at("speech");
                givenFrames = std::int64_t(input.at("speech_lengths")[0]);
                paddedFrames = features.shape()[1];
                EXPECT_EQ((features[{0, givenFrames - 1, frameWidth - 1}]), level * 32'768)
                    << "as 16-bit numbers";
                EXPECT_TRUE((paddedFrames == givenFrames || features[{0, givenFrames, 0}] == 0));
                constexpr int defaultLanguage = 0, defaultTextForm = 15;
                EXPECT_EQ(input.at("language")[0], defaultLanguage);
                EXPECT_EQ(input.at("textnorm")[0], defaultTextForm);
                const Array scores = scripted::scores(tokens, /*width=*/40); // more than any token
                if (isBroken) scores.fill(NAN);
                return {{"ctc_logits", scores}};
            });
        platform::MLModelDescription description = scripted::description(ports);
        for (const std::int64_t frames : acceptedFrames)
            description.inputDescriptionsByName["speech"].multiArrayConstraint->enumeratedShapes.push_back(
                {1, frames, frameWidth});
        return SenseVoiceManager(
            {scripted::model({{"waveform", {{1, -1}}}},
                             [](const scripted::Given& input) -> scripted::Answer {
                                 const Array sound = input.at("waveform");
                                 const Array features(
                                     {1, sound.count() / std::int64_t(frameLength), frameWidth},
                                     scripted::float32);
                                 features.fill(sound[0]);
                                 return {{"features", features}};
                             }),
             {description, [encoder](const platform::MLFeatureProvider& input, const auto*,
                                     const auto& options) { return encoder.prediction(input, options); }},
             vocabulary});
    }
};

} // namespace

TEST(SenseVoiceTest, ReturnsTextAndTags) {
    ScriptedSenseVoice voice;
    constexpr std::size_t textFrames = 6; // after the four frames of the tags
    const struct {
        std::vector<int> tokens;
        std::string text;
        std::vector<std::string> tags;
        std::optional<std::string> language;
    } cases[] = {
        // An eleventh token is past the end of the sound, and ignored.
        {{en, happy, speech, withItn, a, a, blank, a, b, b, b},
         "a ab",
         {"en", "HAPPY", "Speech", "withitn"},
         "en"},
        {{happy, en, speech, noName}, "", {"HAPPY", "en", "Speech", ""}, "en"},
        {{happy, blank, blank, blank, b}, "b", {"HAPPY"}, "HAPPY"}, // the first tag, as none is a language
        {{blank, blank, blank, blank, a, blank, blank, blank, blank, blank, b}, "a", {}, std::nullopt},
    };
    for (const auto& [tokens, text, tags, language] : cases) {
        voice.tokens = tokens;
        const SenseVoiceTranscription result = voice.manager().transcribeDetailed(sound(textFrames));
        EXPECT_EQ(result.text, text);
        EXPECT_EQ(result.tags, tags);
        EXPECT_EQ(result.language, language);
        ASSERT_THAT(result.scores.emotion, SizeIs(2)) << "happy and sad";
    }
    voice.tokens = {en, sad, bgm, blank};
    const SenseVoiceTranscription moody = voice.manager().transcribeDetailed(sound(textFrames));
    EXPECT_EQ(moody.emotion()->tag, "SAD");
    EXPECT_EQ(moody.event()->tag, "BGM");
    const double scoreOfBgm = 1, scoreOfSpeech = 0;
    EXPECT_NEAR(moody.event()->probability, 1 / (1 + std::exp(scoreOfSpeech - scoreOfBgm)), 1e-6);
    voice.tokens = {en, sad}; // two frames, but the tags need four
    EXPECT_EQ(voice.manager().transcribeDetailed(sound(textFrames)).emotion(), std::nullopt);
    EXPECT_EQ(voice.manager().transcribe(std::vector<float>()), "");
    voice.isBroken = true;
    EXPECT_THROW(voice.manager().transcribe(sound(textFrames)), ASRError);
}

TEST(SenseVoiceTest, PadsToAcceptedLengths) {
    ScriptedSenseVoice voice{.tokens = {blank}};
    const struct {
        std::vector<std::int64_t> acceptedFrames;
        std::size_t soundFrames;
        std::int64_t givenFrames, paddedFrames;
    } cases[] = {{{300, 100, 300}, 250, 250, 300}, // the encoder may list them in any order, and twice
                 {{300, 100}, 400, 300, 300},
                 {{300, 100}, 100, 100, 100}};
    for (const auto& [acceptedFrames, soundFrames, givenFrames, paddedFrames] : cases) {
        voice.acceptedFrames = acceptedFrames;
        voice.manager().transcribe(sound(soundFrames));
        EXPECT_EQ(voice.givenFrames, givenFrames);
        EXPECT_EQ(voice.paddedFrames, paddedFrames);
    }
    platform::MLModelDescription encoder = scripted::description({{"speech", {{1, 77, 560}}}});
    EXPECT_THAT(SenseVoiceManager::acceptedFrameCounts({encoder, {}}), ElementsAre(77));
    encoder.inputDescriptionsByName["speech"].multiArrayConstraint->sizeRanges = {
        {1, 1}, {1, 2000}, {560, 560}};
    EXPECT_THAT(SenseVoiceManager::acceptedFrameCounts({encoder, {}}), ElementsAre(128, 256, 512, 1024, 1800))
        << "the default lengths, as any length would do";
}

TEST(SenseVoiceTest, ScoresTagsWithinTheirCategory) {
    const Candidates candidates(vocabulary);
    EXPECT_THAT(candidates.language, ElementsAre(Candidate{en, "en"}, Candidate{zh, "zh"}));
    EXPECT_THAT(candidates.emotion, ElementsAre(Candidate{happy, "HAPPY"}, Candidate{sad, "SAD"}));
    EXPECT_THAT(candidates.event, ElementsAre(Candidate{speech, "Speech"}, Candidate{bgm, "BGM"}));

    const std::vector<Candidate> three{{2, "x"}, {0, "y"}, {1, "z"}}; // with the indices of their scores
    const float infinite = std::numeric_limits<float>::infinity();
    const auto score = [&](const std::vector<float>& scores) {
        return SenseVoiceTagScoring::score(scores, three);
    };
    EXPECT_THAT(score({1, -infinite, 1}),
                ElementsAre(SenseVoiceTagScore{"x", 0.5f}, SenseVoiceTagScore{"y", 0.5f}));
    EXPECT_THAT(score({500, NAN}), ElementsAre(SenseVoiceTagScore{"y", 1}));
    EXPECT_THAT(score({infinite}), IsEmpty());
}
