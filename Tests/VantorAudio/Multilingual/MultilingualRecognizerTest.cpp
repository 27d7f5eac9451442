#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Platform/Tasks/Task.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ConstantNetwork.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/AsrModelsError.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <fstream>
#include <sys/stat.h>

using namespace vantor;
namespace files = platform::files;
using enum NemotronNetwork;
using platform::MLFeatureProvider;
using platform::MLMultiArray;
using scripted::features;
using testing::ElementsAre;
using testing::HasSubstr;
using Manager = StreamingNemotronMultilingualAsrManager;
using Shape = MLMultiArray::Shape;

namespace {

constexpr int blank = 200, tag = 190;
constexpr std::size_t chunkLength = 17920;
constexpr Manager::Tuning withoutRescue{.blankRescueEnabled = false};

/// Networks that are consistent with each other: however they are called, a frame holds the same tokens after
/// the same past. They fail the test if they don't get back the memory that they returned.
class Script {
public:
    /// Tokens below 10, by "run of the encoder, from 1" * 100 + "frame". A list of ten repeats forever.
    std::map<int, std::vector<int>> words;
    std::set<int> closeCalls;    ///< frames in which token 3 almost wins
    std::set<int> invalidFrames; ///< frames without valid scores
    std::atomic<int> encoderRuns = 0, steps = 0;
    std::function<void(int run)> beforeEncoding = [](int) {};
    std::function<void(int frame)> beforeStep = [](int) {};
    bool isStateful = false;
    int promptId = 101; ///< expected by the encoder

    SharedNemotronMultilingualModels models(const std::set<NemotronNetwork>& wanted) {
        SharedNemotronMultilingualModels models;
        models.config.melFeatures = 4;
        models.config.encoderDim = 3;
        models.config.decoderLayers = models.config.decoderHidden = 1;
        models.config.cacheChannelShape = models.config.cacheTimeShape = {1, 2};
        models.config.vocabSize = models.config.blankIdx = blank;
        models.config.langTagTokenIds = {tag};
        const platform::TemporaryFolder folder;
        std::string vocabulary = R"({"190": "<de-DE>", "199": "▁.")";
        for (int i = 0; i < 30; ++i) vocabulary += fmt::format(R"(, "{}": "▁w{}")", i, i);
        platform::files::write(folder / "tokenizer.json", vocabulary + "}");
        models.tokenizer = std::make_shared<NemotronMultilingualTokenizer>(folder / "tokenizer.json",
                                                                           models.config.langTagTokenIds);
        models.networks.emplace(encoder, encoderModel());
        for (const NemotronNetwork network : wanted) models.networks.emplace(network, stepModel(network));
        return models;
    }

private:
    static MLMultiArray at(const MLFeatureProvider& input, const char* name, const Shape& shape) {
        const auto array = input.multiArray(name);
        if (!array) throw std::runtime_error(std::string("no ") + name);
        EXPECT_EQ(array->shape(), shape) << name;
        return *array;
    }

    platform::MLModel encoderModel() {
        scripted::Ports states;
        if (isStateful) states["memory"] = {{1}};
        // The frames have their own backing, so a caller that keeps them too long reads the next ones.
        return {scripted::description({}, {{"encoded", {{1, 3, 14}}}}, states),
                [this](const MLFeatureProvider& input, const platform::MLState* state, const auto&) {
                    const int run = ++encoderRuns;
                    beforeEncoding(run);
                    const MLMultiArray mel = at(input, "mel", {1, 4, 121});
                    EXPECT_EQ(at(input, "mel_length", {1})[0], 121);
                    EXPECT_EQ(at(input, "prompt_id", {1})[0], promptId);
                    // The memory counts the chunks since the beginning, and so does the frame's key.
                    const MLMultiArray past =
                        state ? state->multiArray("memory") : at(input, "cache_channel", {1, 2});
                    const int heard = int(past[0]) + 1;
                    EXPECT_EQ(mel[0] == 0, heard == 1) << "the chunk before is heard too";
                    const MLMultiArray next = past.copy();
                    next.set(0, heard);
                    if (state) past.set(0, heard);
                    const MLMultiArray encoded({1, 3, 14}, platform::MLMultiArrayDataType::float32);
                    const MLMultiArray projected({1, 14, 640}, platform::MLMultiArrayDataType::float16);
                    for (int frame = 0; frame < 14; ++frame) {
                        const int place = (byRun ? run : heard) * 100 + frame;
                        encoded.set({0, 0, frame}, place);
                        projected.set({0, frame, 0}, place);
                    }
                    scripted::Answer output{{"encoded", encoded},
                                            {"encoder_proj", projected},
                                            {"cache_len_out", at(input, "cache_len", {1})}};
                    if (!state) {
                        output.emplace("cache_channel_out", next);
                        output.emplace("cache_time_out", at(input, "cache_time", {1, 2}));
                    }
                    return features(std::move(output));
                }};
    }

    /// Returns a frame's next token after `lastToken`. Its tens digit shows how many tokens came before.
    int choose(int place, int lastToken, int count) const {
        const auto frame = words.find(place);
        if (frame == words.end()) return blank;
        const auto& list = frame->second;
        if (list[0] >= 30) return lastToken == list[0] ? blank : list[0];
        const auto last = std::ranges::find(list, lastToken < 30 ? lastToken % 10 : -1);
        std::size_t next = last == list.end() ? 0 : std::size_t(last - list.begin()) + 1;
        if (list.size() == 10) next %= 10;
        return next < list.size() ? list[next] + 10 * (count % 3) : blank;
    }
    /// Returns the scores of all tokens, for frames that follow the same past.
    MLMultiArray scores(const std::vector<int>& places, int lastToken, int count) const {
        const MLMultiArray logits({1, std::ssize(places), 1, blank + 1},
                                  platform::MLMultiArrayDataType::float32);
        for (std::int64_t i = 0; i < std::ssize(places); ++i) {
            const int place = places[std::size_t(i)];
            logits.set({0, i, 0, choose(place, lastToken, count)}, 5);
            if (closeCalls.contains(place) && lastToken != 3) logits.set({0, i, 0, 3}, 4);
            if (invalidFrames.contains(place))
                for (int token = 0; token <= blank; ++token) logits.set({0, i, 0, token}, NAN);
        }
        return logits;
    }

    platform::MLModel stepModel(NemotronNetwork network) {
        scripted::Ports inputs;
        if (network == jointNoEncProjBatched) inputs["encoder_proj"] = {{1, 4, 640}};
        return {scripted::description(inputs),
                [this, network](const MLFeatureProvider& input, const auto*, const auto&) {
                    if (network == joint) {
                        const MLMultiArray past = at(input, "decoder", {1, 2, 1});
                        const int place = int(at(input, "encoder", {1, 3, 1})[0]);
                        beforeStep(place);
                        return features({{"logits", scores({place}, int(past[0]), int(past[1]))}});
                    }
                    if (network == jointNoEncProjBatched) {
                        const MLMultiArray past = at(input, "decoder", {1, 2, 1});
                        const MLMultiArray frames = at(input, "encoder_proj", {1, 4, 640});
                        std::vector<int> places;
                        for (int i = 0; i < 4; ++i) places.push_back(int(frames[{0, i, 0}]));
                        return features({{"logits", scores(places, int(past[0]), int(past[1]))}});
                    }
                    ++steps;
                    const int token = int(at(input, "token", {1, 1})[0]);
                    EXPECT_EQ(at(input, "token_length", {1})[0], 1);
                    const MLMultiArray hidden = at(input, "h_in", {1, 1, 1}).copy();
                    const int count = int(hidden[0]);
                    hidden.set(0, count + 1);
                    scripted::Answer output{{"h_out", hidden}, {"c_out", at(input, "c_in", {1, 1, 1})}};
                    if (network == decoder) {
                        output.emplace("decoder_out",
                                       MLMultiArray::ofFloats({1, 2, 1}, {float(token), float(count)}));
                        return features(std::move(output));
                    }
                    const int place =
                        int(network == decoderJointNoEncProj ? at(input, "encoder_proj", {1, 1, 640})[0]
                                                             : at(input, "encoder", {1, 3, 1})[0]);
                    beforeStep(place);
                    if (network == decoderJointArgmax)
                        output.emplace("token_id", MLMultiArray::ofInts({1}, {choose(place, token, count)}));
                    else
                        output.emplace("logits", scores({place}, token, count));
                    return features(std::move(output));
                }};
    }

public:
    bool byRun = false; ///< `words` refers to the encoder's runs, not to the chunks since the beginning
};

std::vector<float> sound(std::size_t length = chunkLength, float level = 0.1f) {
    std::vector<float> samples(length);
    for (std::size_t i = 0; i < length; ++i) samples[i] = i % 8 < 4 ? level : -level;
    return samples;
}
std::vector<float> quietAround(std::size_t windows, std::size_t from, std::size_t to) {
    std::vector<float> samples(windows * 1280);
    const std::vector<float> loud = sound((to - from) * 1280);
    std::ranges::copy(loud, samples.begin() + std::ptrdiff_t(from * 1280));
    return samples;
}

/// Returns the tokens with the frames in which they began.
std::vector<std::pair<int, int>> frames(const std::vector<TokenTiming>& timings) {
    std::vector<std::pair<int, int>> result;
    for (const TokenTiming& timing : timings)
        result.emplace_back(timing.tokenId, int(std::lround(timing.startTime / 0.08)));
    return result;
}

const std::vector<std::set<NemotronNetwork>> decodePaths{
    {decoder, joint},
    {decoderJoint},
    {decoderJointArgmax},
    {decoderJointNoEncProj},
    {decoder, joint, jointNoEncProjBatched},
    {decoder, joint, jointNoEncProjBatched, decoderJointNoEncProj},
    {decoder, joint, jointNoEncProjBatched, decoderJointArgmax},
    {decoder, joint, jointNoEncProjBatched, decoderJoint},
};

} // namespace

TEST(MultilingualRecognizer, AllDecodePathsAgree) {
    std::optional<std::vector<std::pair<int, int>>> expected;
    for (const auto& way : decodePaths)
        for (const bool isRescuing : {false, true})
            for (const char* withoutLookAhead : {"", "0"})
                for (const char* speculation : {"1", "No"}) {
                    const test::ScopedEnvironment ahead(
                        "VANTORAUDIO_DISABLE_TRIPLE_STAGE",
                        *withoutLookAhead ? std::optional<std::string>(withoutLookAhead) : std::nullopt);
                    const test::ScopedEnvironment speculative("VANTORAUDIO_ENABLE_SMART_SPECULATIVE",
                                                              speculation);
                    Script script;
                    script.words = {{100, {1}},
                                    {103, {2, 3}},
                                    {104, {1, 4, 6}},
                                    {113, {5}},
                                    {202, {tag}},
                                    {203, {7}},
                                    {300, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
                                    {301, {3, 8}},
                                    {313, {4}}};
                    script.invalidFrames = {106};
                    script.beforeStep = [&](int place) {
                        // Without look-ahead the next run begins later; with it, it doesn't wait for this.
                        const int run = place / 100,
                                  expectedRuns = *withoutLookAhead ? run : std::min(run + 1, 3);
                        for (int i = 0; i < 5000 && script.encoderRuns < expectedRuns; ++i)
                            platform::sleepSeconds(0.001);
                        EXPECT_EQ(script.encoderRuns, expectedRuns);
                    };
                    Manager manager({}, {.blankRescueEnabled = isRescuing});
                    manager.loadFromShared(script.models(way));
                    manager.process(sound(3 * chunkLength));
                    const auto heard = manager.finishWithTokenTimings();
                    if (!expected) {
                        expected = frames(heard.timings);
                        EXPECT_EQ(expected->size(), 21u);
                        EXPECT_EQ((std::vector(expected->begin(), expected->begin() + 3)),
                                  (std::vector<std::pair<int, int>>{{1, 0}, {12, 3}, {23, 3}}));
                        EXPECT_EQ(expected->back().second, 41);
                    }
                    EXPECT_EQ(frames(heard.timings), *expected);
                    EXPECT_EQ(script.encoderRuns, 3);
                    EXPECT_EQ(manager.lastDecodeStats(), (Manager::DecodeStats{22, "de-DE", 3}));
                }
}

TEST(MultilingualRecognizer, FavoursTheUsersWords) {
    for (const auto& way : decodePaths)
        for (const float boost : {1.f, 1.5f}) {
            const bool hasScores = way != std::set{decoderJointArgmax};
            Script script;
            script.closeCalls = {105, 209};
            script.words = {{107, {1}}};
            Manager manager({}, withoutRescue);
            manager.setCustomVocabulary({CustomVocabularyTerm("w3 word", boost)});
            manager.loadFromShared(script.models(way)); // provides the tokens that the terms consist of
            manager.process(sound(2 * chunkLength));
            const auto heard = frames(manager.getTokenTimings());
            if (boost > 1 && hasScores)
                EXPECT_THAT(heard, ElementsAre(std::pair(3, 5), std::pair(11, 7), std::pair(3, 23)));
            else
                EXPECT_THAT(heard, ElementsAre(std::pair(1, 7)));
        }
}

TEST(MultilingualRecognizer, TextContinuesWithOtherModels) {
    Script script;
    script.words = {{100, {1}}, {200, {2}}};
    Manager manager({}, withoutRescue);
    manager.loadFromShared(script.models({decoder, joint}));
    manager.process(sound(chunkLength + 100));
    EXPECT_EQ(manager.getPartialTranscript(), "w1");
    auto models = script.models({decoderJoint});
    manager.loadFromShared(models);
    EXPECT_EQ(manager.getPartialTranscript(), "w1");
    EXPECT_THROW(manager.loadFromShared({}), ASRError);
    manager.process(sound(chunkLength - 100)); // the remaining samples are still there
    EXPECT_THAT(frames(manager.getTokenTimings()), ElementsAre(std::pair(1, 0), std::pair(1, 14)));

    const platform::TemporaryFolder folder;
    files::write(folder / "tokenizer.json", R"({"1": "▁other"})");
    models.tokenizer =
        std::make_shared<NemotronMultilingualTokenizer>(folder / "tokenizer.json", std::set<int>());
    manager.loadFromShared(models);
    EXPECT_EQ(manager.getPartialTranscript(), "") << "words that nobody said";
}

TEST(MultilingualRecognizer, RetriesAFailedChunkFromACleanState) {
    struct Fault {
        int run, frame; ///< the encoder's run that fails; the key of the frame whose step fails
    };
    for (const bool isStateful : {false, true})
        for (const auto& way : {decodePaths[0], decodePaths[4]})
            for (const Fault fault : {Fault{2, 0}, Fault{3, 0}, Fault{0, 104}, Fault{0, 207}}) {
                Script script;
                script.isStateful = isStateful;
                script.words = {{100, {1}}, {104, {2, 3}}, {205, {1, 2}}, {207, {5}}, {302, {6}}};
                bool hasFailed = false;
                const auto fail = [&](bool now) {
                    if (now && !std::exchange(hasFailed, true)) throw std::runtime_error("no luck");
                };
                script.beforeEncoding = [&](int run) { fail(run == fault.run); };
                script.beforeStep = [&](int frame) { fail(frame == fault.frame); };
                Manager manager({}, withoutRescue);
                manager.loadFromShared(script.models(way));
                manager.setCustomVocabulary({CustomVocabularyTerm("w29xyz")});
                EXPECT_THROW(manager.process(sound(3 * chunkLength)), std::runtime_error);
                manager.process(std::span<const float>());
                EXPECT_THAT(frames(manager.finishWithTokenTimings().timings),
                            ElementsAre(std::pair(1, 0), std::pair(12, 4), std::pair(23, 4), std::pair(1, 19),
                                        std::pair(12, 19), std::pair(25, 21), std::pair(6, 30)))
                    << isStateful << way.size() << " " << fault.run << " " << fault.frame;
                EXPECT_EQ(manager.lastDecodeStats().processedChunks, 3);
            }
}

TEST(MultilingualRecognizer, DecodesSpeechWithoutWordsAgain) {
    struct Case {
        std::map<int, std::vector<int>> words;
        int spans, rescues;
        std::vector<std::pair<int, int>> heard;
    };
    const Case cases[]{
        // The second and third run contain only the span, from frame 2 on. Tokens after its end are moved.
        {{{203, {1}}, {209, {2}}}, 1, 1, {{1, 5}, {12, 7}}},
        {{}, 1, 0, {}},
        {{{104, {3}}, {203, {1}}}, 0, 0, {{3, 4}}},
        {{{111, {3}}, {203, {1}}}, 0, 0, {{3, 11}}},
        {{{112, {3}}, {203, {1}}}, 1, 1, {{1, 5}, {3, 12}}},
        {{{103, {3}}, {203, {1}}}, 1, 1, {{3, 3}, {1, 5}}},
        {{{106, {199}}, {203, {1}}}, 1, 1, {{1, 5}, {199, 6}}}, // a full stop isn't a word
        {{{106, {199}}, {203, {tag}}}, 1, 0, {{199, 6}}},
    };
    for (const Case& expected : cases) {
        Script script;
        script.byRun = true;
        script.words = expected.words;
        Manager manager;
        manager.loadFromShared(script.models({decoderJoint}));
        std::vector<std::string> partials;
        manager.setPartialCallback([&](const std::string& text) { partials.push_back(text); });
        manager.process(quietAround(14, 5, 7));
        EXPECT_EQ(manager.detectedBlankSpanCount(), expected.spans);
        EXPECT_EQ(manager.blankRescueCount(), expected.rescues);
        EXPECT_EQ(manager.chunkCount(), 1);
        EXPECT_EQ(frames(manager.getTokenTimings()), expected.heard);
        const std::string text = manager.finish();
        ASSERT_FALSE(partials.empty());
        EXPECT_EQ(partials.back(), text);
        EXPECT_EQ(manager.lastDecodeStats().processedChunks, 1);
    }
}

TEST(MultilingualRecognizer, RepeatsAFailedRescueWithItsChunk) {
    Script script;
    script.byRun = true;
    script.words = {{112, {3}}, {203, {1}}, {412, {3}}, {503, {1}}};
    script.beforeEncoding = [](int run) {
        if (run == 3) throw std::runtime_error("no luck");
    };
    Manager manager;
    manager.loadFromShared(script.models({decoderJoint}));
    EXPECT_THROW(manager.process(quietAround(14, 5, 7)), std::runtime_error);
    EXPECT_THAT(frames(manager.getTokenTimings()), ElementsAre(std::pair(3, 12)));
    manager.process(std::span<const float>());
    EXPECT_THAT(frames(manager.getTokenTimings()), ElementsAre(std::pair(1, 5), std::pair(3, 12)));
    EXPECT_EQ(manager.blankRescueCount(), 1);
}

TEST(MultilingualRecognizer, RepeatsARescueThatFailsInFinish) {
    Script script;
    script.byRun = true;
    script.words = {{503, {1}}};
    script.beforeEncoding = [](int run) {
        if (run == 2 || run == 4) throw std::runtime_error("no luck");
    };
    Manager manager;
    manager.loadFromShared(script.models({decoderJoint}));
    manager.process(quietAround(14, 10, 14));
    for (int i = 0; i < 2; ++i) EXPECT_THROW(manager.finish(), std::runtime_error);
    EXPECT_EQ(manager.finish(), "w1");
    EXPECT_EQ(manager.detectedBlankSpanCount(), 1);
}

TEST(MultilingualRecognizer, DecodesCompleteChunksAndTheRestInFinish) {
    Script script;
    script.words = {{100, {1}}, {200, {2}}, {300, {3}}};
    Manager manager({}, withoutRescue);
    EXPECT_THROW(manager.process(sound()), ASRError);
    EXPECT_THROW(manager.finish(), ASRError);
    manager.loadFromShared(script.models({decoderJoint}));
    manager.process(sound(chunkLength - 1));
    EXPECT_EQ(manager.chunkCount(), 0);
    manager.process(sound(1));
    EXPECT_EQ(manager.chunkCount(), 1);
    platform::AVAudioPCMBuffer buffer({16000, 1}, chunkLength + 1);
    buffer.setFrameLength(chunkLength + 1);
    manager.appendAudio(buffer);
    EXPECT_EQ(manager.finish(), "w1 w12 w23");
    EXPECT_EQ(manager.finish(), "");
    EXPECT_EQ(manager.chunkCount(), 3);
    manager.process(sound(1));
    const platform::Cancellation cancellation;
    cancellation.cancel();
    {
        const platform::CancellationScope scope(cancellation);
        EXPECT_THROW(manager.finish(), platform::CancellationError);
        manager.reset();
    }
    EXPECT_EQ(manager.finish(), "") << "nothing is left, whoever asked for that";
    EXPECT_EQ(manager.chunkCount(), 3);
    manager.cleanup();
    EXPECT_THROW(manager.process(sound()), ASRError);
}

TEST(MultilingualRecognizer, SkipsQuietChunksFromTheSecondOn) {
    Script script;
    script.words = {{300, {1}}};
    Manager manager({}, {.vadRmsThreshold = 0.01f, .blankRescueEnabled = false});
    manager.loadFromShared(script.models({decoderJoint}));
    std::vector<float> samples = sound(5 * chunkLength);
    std::fill(samples.begin() + chunkLength, samples.end() - chunkLength, 0.f);
    manager.process(samples);
    EXPECT_EQ(manager.vadSkipCount(), 2);
    EXPECT_EQ(manager.chunkCount(), 5);
    EXPECT_THAT(frames(manager.getTokenTimings()), ElementsAre(std::pair(1, 4 * 14)));

    Manager eager({}, {.vadRmsThreshold = 0.01f, .vadHangoverChunks = 0});
    eager.loadFromShared(script.models({decoderJoint}));
    eager.process(sound());
    EXPECT_EQ(eager.vadSkipCount(), 0) << "it was loud";
}

TEST(MultilingualRecognizer, CancelledCallKeepsItsSound) {
    Script script;
    script.words = {{100, {1}}};
    const platform::Cancellation cancellation;
    cancellation.cancel();
    Manager manager({}, withoutRescue);
    const auto processCancelled = [&] {
        const platform::CancellationScope scope(cancellation);
        EXPECT_THROW(manager.process(sound()), platform::CancellationError);
    };
    processCancelled();
    manager.loadFromShared(script.models({decoderJoint}));
    EXPECT_EQ(manager.finish(), "") << "kept sound without models";
    processCancelled();
    EXPECT_EQ(manager.finish(), "w1");
}

TEST(MultilingualRecognizer, ForcedPrefixPrecedesTheFirstWord) {
    Script script;
    Manager manager({}, withoutRescue);
    EXPECT_EQ(manager.promptId(), 101);
    auto models = script.models({decoder, joint});
    models.config.promptDictionary = {{"de-DE", 7}};
    manager.loadFromShared(models);
    manager.setForcedPrefix(true);
    manager.setLanguage("de-DE");
    EXPECT_EQ(manager.promptId(), 7);
    EXPECT_EQ(manager.detectedLanguage(), "de-DE");
    script.promptId = 7;
    manager.process(sound());
    manager.reset();
    EXPECT_EQ(manager.detectedLanguage(), "de-DE");
    manager.setLanguage(std::nullopt);
    EXPECT_EQ(manager.promptId(), 101);
}

TEST(MultilingualRecognizer, TidiesTheEndOfAText) {
    const struct {
        const char *text, *language, *tidy;
    } cases[]{{"  hello world ", "en", "Hello world."},
              {"你好", "zh-CN", "你好。"},
              {"你好", "ZH", "你好."},
              {"ok…", "en", "Ok…"},
              {"   ", "en", "   "}};
    for (const auto& [text, language, tidy] : cases)
        EXPECT_EQ(Manager::tidyTerminalPunctuation(text, language), tidy);
}

namespace {

/// A folder of real networks that hear "hello" when it gets loud, and "world" when it gets quiet again.
class NetworkFolder {
public:
    explicit NetworkFolder(const std::set<NemotronNetwork>& networks) {
        platform::files::write(folder_ / "metadata.json",
                               R"({"mel_features": 4, "vocab_size": 3, "encoder_dim": 1, "decoder_hidden": 1,
                                   "decoder_layers": 1, "cache_channel_shape": [2], "cache_time_shape": [2]})");
        platform::files::write(folder_ / "tokenizer.json", R"({"0": "▁hello", "1": "▁world", "2": "▁no"})");
        write(
            encoder,
            R"(tensor<fp32, [1, 4, 121]> mel, tensor<int32, [1]> mel_length, tensor<fp32, [2]> cache_channel,
                          tensor<fp32, [2]> cache_time, tensor<int32, [1]> cache_len, tensor<int32, [1]> prompt_id)",
            R"(tensor<fp32, [1, 4, 112]> new = slice_by_index(begin = tensor<int32, [3]>([0, 0, 9]), end = tensor<int32, [3]>([1, 4, 121]), x = mel);
                 tensor<fp32, [1, 4, 14, 8]> frames = reshape(shape = tensor<int32, [4]>([1, 4, 14, 8]), x = new);
                 tensor<fp32, [1, 14]> loudness = reduce_max(axes = tensor<int32, [2]>([1, 3]), keep_dims = bool(false), x = frames);
                 tensor<fp32, [1, 1, 14]> encoded = reshape(shape = tensor<int32, [3]>([1, 1, 14]), x = loudness);
                 tensor<fp32, [1, 14, 1]> column = reshape(shape = tensor<int32, [3]>([1, 14, 1]), x = loudness);
                 tensor<fp32, [1, 14, 640]> encoder_proj = tile(reps = tensor<int32, [3]>([1, 1, 640]), x = column);
                 tensor<fp32, [2]> cache_channel_out = add(x = cache_channel, y = fp32(1));
                 tensor<fp32, [2]> cache_time_out = add(x = cache_time, y = fp32(1));
                 tensor<int32, [1]> cache_len_out = add(x = cache_len, y = int32(1));)",
            "encoded, encoder_proj, cache_channel_out, cache_time_out, cache_len_out");

        // `e` is the loudness of N frames, `d` is the last token.
        const std::string scores = R"(
            tensor<fp32, [1, 1, 1]> past = mul(x = d, y = fp32(100));
            tensor<fp32, [1, N, 1]> a = add(x = e, y = past);
            tensor<fp32, [1, N, 1]> hello = sub(x = a, y = fp32(300));
            tensor<fp32, [1, N, 1]> world = sub(x = fp32(-8), y = a);
            tensor<fp32, [1, N, 1]> zero = mul(x = e, y = fp32(0));
            tensor<fp32, [1, N, 1]> no = sub(x = zero, y = fp32(1000));
            tensor<fp32, [1, N, 1]> blank = sub(x = zero, y = fp32(5));
            tensor<fp32, [1, N, 4]> all = concat(axis = int32(2), interleave = bool(false), values = (hello, world, no, blank));
            tensor<fp32, [1, N, 1, 4]> logits = reshape(shape = tensor<int32, [4]>([1, N, 1, 4]), x = all);)";
        const std::string predictionInputs =
            "tensor<int32, [1, 1]> token, tensor<int32, [1]> token_length, tensor<fp32, [1, 1, 1]> h_in, "
            "tensor<fp32, [1, 1, 1]> c_in";
        const std::string prediction = R"(
            tensor<fp32, [1, 1]> last = cast(dtype = string("fp32"), x = token);
            tensor<fp32, [1, 1, 1]> d = reshape(shape = tensor<int32, [3]>([1, 1, 1]), x = last);
            tensor<fp32, [1, 1, 1]> h_out = add(x = h_in, y = fp32(1));
            tensor<fp32, [1, 1, 1]> c_out = add(x = c_in, y = fp32(1));)";
        for (const NemotronNetwork network : networks) {
            if (network == decoder) {
                write(network, predictionInputs,
                      prediction + "tensor<fp32, [1, 2, 1]> decoder_out = tile(reps = tensor<int32, "
                                   "[3]>([1, 2, 1]), x = d);",
                      "decoder_out, h_out, c_out");
                continue;
            }
            const bool isProjected = network == jointNoEncProjBatched || network == decoderJointNoEncProj;
            const bool isFused = network != joint && network != jointNoEncProjBatched;
            const std::string length = network == jointNoEncProjBatched ? "4" : "1";
            const std::string frames =
                isProjected ? "tensor<fp32, [1, N, 640]> encoder_proj" : "tensor<fp32, [1, 1, 1]> encoder";
            std::string body = isProjected ? "tensor<fp32, [1, N, 1]> e = reduce_max(axes = tensor<int32, "
                                             "[1]>([2]), keep_dims = bool(true), x = encoder_proj);"
                                           : "tensor<fp32, [1, N, 1]> e = identity(x = encoder);";
            body += (isFused ? prediction
                             : "tensor<fp32, [1, 1, 1]> d = reduce_max(axes = tensor<int32, [1]>([1]), "
                               "keep_dims = bool(true), x = decoder);") +
                    scores;
            std::string outputs = isFused ? "logits, h_out, c_out" : "logits";
            if (network == decoderJointArgmax) {
                body += "tensor<int32, [1, 1, 1]> token_id = reduce_argmax(axis = int32(3), keep_dims = "
                        "bool(false), x = logits);";
                outputs = "token_id, h_out, c_out";
            }
            const auto ofLength = [&](const std::string& text) {
                return platform::text::replacing(text, "N", length);
            };
            write(network,
                  ofLength(frames) + ", " + (isFused ? predictionInputs : "tensor<fp32, [1, 2, 1]> decoder"),
                  ofLength(body), outputs);
        }
    }
    const platform::Path& path() const { return folder_.path(); }
    /// Replaces a network, or adds it.
    void write(NemotronNetwork network, const ConstantNetwork& other) const {
        for (const auto& [name, content] : other.contents(NemotronNetworkFiles::compiledName(network))) {
            files::createFolder((folder_ / name).parent_path());
            files::write(folder_ / name, content);
        }
    }

private:
    void write(NemotronNetwork network, const std::string& inputs, const std::string& body,
               const std::string& outputs) const {
        const platform::Path folder = folder_ / NemotronNetworkFiles::compiledName(network);
        platform::files::createFolder(folder);
        platform::files::write(folder / "model.mil", "program(1.3)\n{\nfunc main<ios17>(" + inputs + ") {\n" +
                                                         body + "\n} -> (" + outputs + ");\n}\n");
    }

    const platform::TemporaryFolder folder_;
};

} // namespace

TEST(NemotronNetworkFiles, PackagesAreCompiledOnce) {
    const platform::TemporaryFolder folder;
    platform::files::copy(test::testData() / "Platform/Models/Converted/slices/slices.mlpackage",
                          folder / "joint.mlpackage");
    std::vector<std::string> log;
    const platform::LogCapture capture([&](const auto& entry) { log.push_back(entry.message); });
    const AppLogger logger("Test");
    for (int i = 0; i < 2; ++i) {
        const platform::Path file = NemotronNetworkFiles::locateModelBundle(folder.path(), joint, logger);
        EXPECT_EQ(file, folder / "joint.mlmodelc");
        EXPECT_FALSE(platform::MLModel(file).modelDescription().outputDescriptionsByName.empty());
    }
    EXPECT_THAT(log, ElementsAre(HasSubstr("Compiling joint.mlpackage to .mlmodelc (first run only)...")));
    EXPECT_THROW(NemotronNetworkFiles::locateModelBundle(folder.path(), decoder, logger), ASRError);
}

TEST(NemotronNetworkFiles, AVariableChoosesTheComputeUnits) {
    using Units = platform::MLComputeUnits;
    const platform::MLModelConfiguration base{Units::cpuAndNeuralEngine, true};
    const struct {
        std::optional<std::string> value;
        Units units;
        const char* message;
    } cases[]{{std::nullopt, base.computeUnits, nullptr},
              {"cpu_only", Units::cpuOnly, "TEST_CU=CPU_ONLY → MLComputeUnits.0"},
              {"All", Units::all, "TEST_CU=ALL → MLComputeUnits.2"},
              {" ALL", base.computeUnits, "Unknown value for TEST_CU:  ALL; ignoring"},
              {"", base.computeUnits, "Unknown value for TEST_CU: ; ignoring"}};
    for (const auto& [value, units, message] : cases) {
        const test::ScopedEnvironment variable("TEST_CU", value);
        std::vector<std::string> log;
        const platform::LogCapture capture([&](const auto& entry) { log.push_back(entry.message); });
        const auto chosen = NemotronNetworkFiles::computeUnitOverride("TEST_CU", base, AppLogger("Test"));
        EXPECT_EQ(chosen.computeUnits, units);
        EXPECT_EQ(chosen.allowLowPrecisionAccumulationOnGPU, units == base.computeUnits);
        EXPECT_EQ(log.size(), message ? 1u : 0u);
        EXPECT_THAT(log.empty() ? "" : log[0], HasSubstr(message ? message : ""));
    }
}

TEST(MultilingualRecognizer, TurnsSoundIntoTextWithTheNetworksOfAFolder) {
    for (const auto& way : decodePaths) {
        const NetworkFolder folder(way);
        Manager own, sharing;
        own.loadModels(folder.path());
        sharing.loadFromShared(SharedNemotronMultilingualModels::preloadShared(folder.path()));
        for (Manager* recognizer : {&own, &sharing}) {
            recognizer->process(quietAround(28, 5, 18));
            const Manager::TimedText heard = recognizer->finishWithTokenTimings();
            EXPECT_EQ(heard.text, "hello world");
            EXPECT_THAT(frames(heard.timings), ElementsAre(std::pair(0, 5), std::pair(1, 18)));
            EXPECT_EQ(recognizer->specWindowsTotal() > 0, way.contains(jointNoEncProjBatched));
        }
    }
}

TEST(MultilingualRecognizer, LoadsWhatAFolderHolds) {
    const NetworkFolder folder({});
    const platform::Path metadata = folder.path() / "metadata.json", table = folder.path() / "tokenizer.json";
    const std::string settings = files::read(metadata);
    std::vector<std::string> log;
    const platform::LogCapture capture([&](const auto& entry) { log.push_back(entry.message); });
    Manager manager({}, withoutRescue);
    manager.loadModels(folder.path());
    EXPECT_THAT(
        log,
        ElementsAre(HasSubstr("Loading Nemotron multilingual"),
                    HasSubstr("1120ms chunks, vocab=3, 128 prompts, default=101"),
                    HasSubstr("Smart-spec: assets missing (joint_noencproj_batched.mlpackage); falling back"),
                    HasSubstr("Model warm-up complete"), HasSubstr("loaded successfully (1120ms chunks).")));
    EXPECT_THROW(manager.process(sound()), ASRError);
    const auto preload = [&] { SharedNemotronMultilingualModels::preloadShared(folder.path()); };
    EXPECT_THAT(test::failure<ASRError>(preload),
                HasSubstr(": provide a fused decoder_joint (B1/B3) or both bare decoder"));

    // Whatever is wrong with a folder, the previous set remains in use.
    const NetworkFolder good({decoderJoint});
    manager.loadModels(good.path());
    const auto expectStillWorks = [&] {
        EXPECT_THROW(manager.loadModels(folder.path()), platform::Error);
        manager.process(quietAround(28, 5, 18));
        EXPECT_EQ(manager.finish(), "hello world");
        manager.reset();
    };
    for (const char* useless : {R"({"chunk_mel_frames": 0})", R"({"total_mel_frames": 5})",
                                R"({"default_prompt_id": 99999999999})", R"({"encoder_dim": -1})"}) {
        files::write(metadata, useless);
        EXPECT_THROW(preload(), ASRError) << useless;
        expectStillWorks();
    }
    files::remove(metadata);
    expectStillWorks();
    files::write(metadata, settings);
    const std::string pieces = files::read(table);
    files::remove(table);
    expectStillWorks();
    files::write(table, pieces);
    folder.write(jointNoEncProjBatched, {{{"decoder", {1, 1, 1}}}, {{"logits", {1}}}});
    EXPECT_THROW(preload(), ASRError);

    // Networks whose sizes differ from those in the folder's metadata.
    const std::vector<ConstantNetwork::Port> memory{{"token", {1, 1}, true}, {"h_in", {1, 1, 1}}},
        more{{"token", {1, 1}, true}, {"h_in", {2, 1, 1}}}, others{{"targets", {1, 1}, true}};
    const struct {
        NemotronNetwork network;
        std::vector<ConstantNetwork::Port> inputs;
        const char* fault;
    } cases[]{{decoderJoint, memory, "decoder_joint.mlmodelc has no input encoder of shape [1, 1, 1]"},
              {decoderJoint, others, "decoder_joint.mlmodelc has no input token of shape [1, 1]"},
              {decoderJoint, more, "decoder_joint.mlmodelc has no input h_in of shape [1, 1, 1]"},
              {encoder, {{"mel", {1, 4, 65}}}, "encoder.mlmodelc has no input mel of shape [1, 4, 121]"},
              {encoder, {{"mel", {1, 4, 121}}}, "encoder.mlmodelc has no input prompt_id of shape [1]"}};
    files::remove(folder.path() / "joint_noencproj_batched.mlmodelc");
    for (const auto& [network, inputs, fault] : cases) {
        folder.write(network, {inputs, {{"result", {1}}}});
        for (const std::function<void()>& load :
             {std::function<void()>(preload), {[&] { manager.loadModels(folder.path()); }}})
            EXPECT_THAT(test::failure<AsrModelsError>(load), HasSubstr(fault));
        expectStillWorks();
    }
}

TEST(MultilingualRecognizer, PrefersTheNetworksOfTheFolder) {
    const NetworkFolder first({decoderJointArgmax}), second({decoderJointArgmax, decoderJoint});
    first.write(
        decoderJoint,
        {{{"token", {1, 1}, true},
          {"token_length", {1}, true},
          {"h_in", {1, 1, 1}},
          {"c_in", {1, 1, 1}},
          {"encoder", {1, 1, 1}}},
         {{"logits", {1, 1, 1, 4}, false, {0, 0, 5, 0}}, {"h_out", {1, 1, 1}}, {"c_out", {1, 1, 1}}}});
    Manager manager({}, withoutRescue);
    manager.setCustomVocabulary({CustomVocabularyTerm("hello")}); // requires a network with scores
    manager.loadModels(first.path());
    manager.process(quietAround(28, 5, 18));
    EXPECT_THAT(manager.finish(), testing::StartsWith("no no"));
    const auto expectTranscribes = [&](const NetworkFolder& folder) {
        manager.loadModels(folder.path());
        manager.process(quietAround(28, 5, 18));
        EXPECT_EQ(manager.finish(), "hello world");
    };
    expectTranscribes(second);
    for (const auto& way : decodePaths) {
        manager.loadModels(first.path());
        expectTranscribes(NetworkFolder(way));
    }
    // If a folder has no network that finds tokens, the previous ones remain in use.
    expectTranscribes(NetworkFolder({}));

    // A vocabulary that can't be applied doesn't cost the text.
    const NetworkFolder third({decoderJointArgmax});
    third.write(decoderJoint, {{{"targets", {1, 1}, true}}, {{"logits", {1}}}});
    expectTranscribes(third);
}

TEST(MultilingualRecognizer, TranscribesWhileOtherNetworksLoad) {
    const NetworkFolder old({decoderJoint}), next({decoderJoint});
    const platform::Path table = next.path() / "tokenizer.json";
    const std::string pieces = files::read(table);
    files::remove(table);
    ASSERT_EQ(mkfifo(table.c_str(), 0600), 0);
    Manager manager({}, withoutRescue);
    manager.loadModels(old.path());
    const platform::Task<> loading([&] { manager.loadModels(next.path()); });
    std::ofstream pipe(table); // blocks until somebody reads
    manager.process(quietAround(28, 5, 18));
    EXPECT_EQ(manager.finish(), "hello world");
    manager.cleanup();
    pipe << pieces;
    pipe.close();
    EXPECT_THROW(loading.value(), platform::CancellationError);
    EXPECT_THROW(manager.process(sound()), ASRError) << "models came after the end";
}
