#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Json/Json.h"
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

constexpr int framesPerChunk = 14;
constexpr std::size_t frameLength = 1280, chunkLength = framesPerChunk * frameLength; ///< in samples
constexpr int secondChunk = framesPerChunk, thirdChunk = 2 * framesPerChunk; ///< the frames where they begin
constexpr int defaultPromptId = 101;
/// Speech that yields no words isn't decoded again.
constexpr Manager::Tuning decodeSpeechOnce{.blankRescueEnabled = false};

// The tokens that the simulated networks can find. Words consist of a letter and, except for the first, the
// number of tokens before them: "a b1 a2".
constexpr int wordToken(char letter, int earlierTokens) { return earlierTokens * 10 + letter - 'a'; }
constexpr int fullStop = 300, languageTag = 301, kim = 302, blank = 303; // "Kim" is a term of the user
std::string textOf(int token) {
    if (token == blank) return "";
    if (token == fullStop) return ".";
    if (token == languageTag) return "<de-DE>";
    if (token == kim) return "Kim";
    const int earlierTokens = token / 10;
    return char('a' + token % 10) + (earlierTokens > 0 ? std::to_string(earlierTokens) : "");
}

/// Identifies a frame by its chunk, from 1, and its position there, from 0. The simulated encoder returns
/// these ids instead of encoded sound, so that the other networks know which frame they get.
constexpr int frameId(int chunk, int frame) { return chunk * 100 + frame; }

/// Simulates the networks. Whichever of them the recogniser gets, they find the same words. They count
/// earlier chunks and tokens only in the memory that the recogniser keeps for them. If it mixes up this
/// memory, they find wrong words, such as "b2" instead of "b1".
class Script {
public:
    /// The words in each frame, by `frameId`. Each letter is a word, '.' a full stop, and '<' a language tag.
    std::map<int, std::string> words;
    std::set<int> endlessFrames;       ///< their words repeat forever
    std::set<int> kimIsSecondBest;     ///< frames in which "Kim" has one point less than the best token
    std::set<int> framesWithoutScores; ///< all scores there are NaN
    /// Whether `frameId` begins with the number of the encoder's run, not of the chunk. So a chunk that is
    /// decoded again can yield other words.
    bool countsRuns = false;
    std::atomic<int> encoderRuns = 0;
    std::function<void(int run)> beforeEncoding = [](int) {};
    std::function<void(int frameId)> beforeStep = [](int) {}; ///< called before looking for a token
    bool isStateful = false;                                  ///< the encoder keeps its memory itself
    int promptId = defaultPromptId;                           ///< expected by the encoder

    SharedNemotronMultilingualModels models(const std::set<NemotronNetwork>& wanted) {
        SharedNemotronMultilingualModels models;
        models.config.melFeatures = 4;
        models.config.encoderDim = 3;
        models.config.decoderLayers = models.config.decoderHidden = 1;
        models.config.cacheChannelShape = models.config.cacheTimeShape = {1, 2};
        models.config.vocabSize = models.config.blankIdx = blank;
        models.config.langTagTokenIds = {languageTag};
        platform::Json::Object vocabulary;
        for (int token = 0; token < blank; ++token)
            vocabulary.emplace_back(std::to_string(token), (token == languageTag ? "" : "▁") + textOf(token));
        const platform::TemporaryFolder folder;
        files::write(folder / "tokenizer.json", platform::Json(vocabulary).write());
        models.tokenizer = std::make_shared<NemotronMultilingualTokenizer>(folder / "tokenizer.json",
                                                                           models.config.langTagTokenIds);
        models.networks.emplace(encoder, encoderModel());
        for (const NemotronNetwork network : wanted) models.networks.emplace(network, tokenModel(network));
        return models;
    }

private:
    using Answer = scripted::Answer;
    static constexpr std::int64_t melFrames = 121, projectionWidth = 640, framesPerBatch = 4;

    static MLMultiArray arrayIn(const MLFeatureProvider& input, const char* name, const Shape& shape) {
        const auto array = input.multiArray(name);
        if (!array) throw std::runtime_error(std::string("no ") + name);
        EXPECT_EQ(array->shape(), shape) << name;
        return *array;
    }

    platform::MLModel encoderModel() {
        scripted::Ports states;
        if (isStateful) states["memory"] = {{1}};
        // The recogniser reuses the arrays of outputs whose shape is declared, such as "encoded". If it did
        // so too early, it would read the next chunk's frames.
        return {
            scripted::description({}, {{"encoded", {{1, 3, framesPerChunk}}}}, states),
            [this](const MLFeatureProvider& input, const platform::MLState* state, const auto&) {
                const int run = ++encoderRuns;
                beforeEncoding(run);
                const MLMultiArray mel = arrayIn(input, "mel", {1, 4, melFrames});
                EXPECT_EQ(arrayIn(input, "mel_length", {1})[0], melFrames);
                EXPECT_EQ(arrayIn(input, "prompt_id", {1})[0], promptId);
                const MLMultiArray memory =
                    state ? state->multiArray("memory") : arrayIn(input, "cache_channel", {1, 2});
                const int chunk = int(memory[0]) + 1; // the memory contains the number of chunks so far
                EXPECT_EQ(mel[0] == 0, chunk == 1) << "begins with the previous chunk's end, if any";
                using platform::MLMultiArrayDataType;
                const MLMultiArray encoded({1, 3, framesPerChunk}, MLMultiArrayDataType::float32);
                const MLMultiArray projected({1, framesPerChunk, projectionWidth},
                                             MLMultiArrayDataType::float16);
                for (int frame = 0; frame < framesPerChunk; ++frame) {
                    const int id = frameId(countsRuns ? run : chunk, frame); // a chunk may need several runs
                    encoded.set({0, 0, frame}, id);
                    projected.set({0, frame, 0}, id);
                }
                Answer output{{"encoded", encoded},
                              {"encoder_proj", projected},
                              {"cache_len_out", arrayIn(input, "cache_len", {1})}};
                if (state) {
                    memory.set(0, chunk);
                } else {
                    output.emplace("cache_channel_out", MLMultiArray::ofFloats({1, 2}, {float(chunk), 0}));
                    output.emplace("cache_time_out", arrayIn(input, "cache_time", {1, 2}));
                }
                return features(std::move(output));
            }};
    }

    /// What the networks that find tokens know of the text so far.
    struct Past {
        int lastToken, tokenCount;
    };
    /// Returns the frame's next token, or the blank if it has no more.
    int nextToken(int frameId, const Past& past) const {
        const auto frame = words.find(frameId);
        if (frame == words.end()) return blank;
        const std::string& letters = frame->second;
        const char lastLetter = textOf(past.lastToken)[0];
        std::size_t next = letters.find(lastLetter) + 1; // 0 if that one belongs to another frame
        if (endlessFrames.contains(frameId)) next %= letters.size();
        if (next == letters.size()) return blank;
        if (letters[next] == '.') return fullStop;
        if (letters[next] == '<') return languageTag;
        return wordToken(letters[next], past.tokenCount);
    }
    /// Returns the scores of all tokens for each of the frames.
    MLMultiArray scores(const std::vector<int>& frameIds, const Past& past) const {
        const MLMultiArray logits({1, std::ssize(frameIds), 1, blank + 1},
                                  platform::MLMultiArrayDataType::float32);
        constexpr float best = 5;
        for (std::int64_t i = 0; i < std::ssize(frameIds); ++i) {
            const int id = frameIds[std::size_t(i)];
            logits.set({0, i, 0, nextToken(id, past)}, best);
            const bool wasKimFound = past.lastToken == kim; // once per frame is enough
            if (kimIsSecondBest.contains(id) && !wasKimFound) logits.set({0, i, 0, kim}, best - 1);
            if (framesWithoutScores.contains(id))
                for (int token = 0; token <= blank; ++token) logits.set({0, i, 0, token}, NAN);
        }
        return logits;
    }

    /// Returns one of the networks that find tokens in the encoder's frames.
    platform::MLModel tokenModel(NemotronNetwork network) {
        scripted::Ports inputs;
        // This network doesn't project frames, but gets several that the encoder has already projected.
        if (network == jointNoEncProjBatched) inputs["encoder_proj"] = {{1, framesPerBatch, projectionWidth}};
        return {scripted::description(inputs),
                [this, network](const MLFeatureProvider& input, const auto*, const auto&) {
                    return features(findToken(network, input));
                }};
    }
    Answer findToken(NemotronNetwork network, const MLFeatureProvider& input) const {
        Answer output;
        Past past;
        if (network == joint || network == jointNoEncProjBatched) { // it comes from the network `decoder`
            const MLMultiArray decoded = arrayIn(input, "decoder", {1, 2, 1});
            past = {.lastToken = int(decoded[0]), .tokenCount = int(decoded[1])};
        } else {
            EXPECT_EQ(arrayIn(input, "token_length", {1})[0], 1);
            const MLMultiArray memory = arrayIn(input, "h_in", {1, 1, 1}).copy();
            past = {.lastToken = int(arrayIn(input, "token", {1, 1})[0]), .tokenCount = int(memory[0])};
            memory.set(0, past.tokenCount + 1);
            output = {{"h_out", memory}, {"c_out", arrayIn(input, "c_in", {1, 1, 1})}};
        }
        if (network == decoder) {
            const std::vector<float> values{float(past.lastToken), float(past.tokenCount)};
            output.emplace("decoder_out", MLMultiArray::ofFloats({1, 2, 1}, values));
            return output;
        }
        const std::vector<int> ids = frameIds(network, input);
        if (network != jointNoEncProjBatched) beforeStep(ids[0]);
        if (network == decoderJointArgmax)
            output.emplace("token_id", MLMultiArray::ofInts({1}, {nextToken(ids[0], past)}));
        else
            output.emplace("logits", scores(ids, past));
        return output;
    }
    /// Returns the ids of the frames that a network gets: one, or several at once. Networks with "NoEncProj"
    /// in their names get frames that the encoder has already projected.
    static std::vector<int> frameIds(NemotronNetwork network, const MLFeatureProvider& input) {
        if (network != jointNoEncProjBatched && network != decoderJointNoEncProj)
            return {int(arrayIn(input, "encoder", {1, 3, 1})[0])};
        const std::int64_t count = network == jointNoEncProjBatched ? framesPerBatch : 1;
        const MLMultiArray frames = arrayIn(input, "encoder_proj", {1, count, projectionWidth});
        std::vector<int> ids;
        for (std::int64_t i = 0; i < count; ++i) ids.push_back(int(frames[{0, i, 0}]));
        return ids;
    }
};

/// Returns a loud tone.
std::vector<float> sound(std::size_t length = chunkLength) {
    std::vector<float> samples(length);
    for (std::size_t i = 0; i < length; ++i) samples[i] = i % 8 < 4 ? 0.1f : -0.1f;
    return samples;
}
/// Returns silence, in which only the frames from `start` to before `end` are loud.
std::vector<float> loudBetween(std::size_t start, std::size_t end, std::size_t chunks = 1) {
    std::vector<float> samples(chunks * chunkLength);
    const std::vector<float> loud = sound((end - start) * frameLength);
    std::ranges::copy(loud, samples.begin() + std::ptrdiff_t(start * frameLength));
    return samples;
}

using TokenAt = std::pair<std::string, int>; ///< a token's text, and the frame in which it began
std::vector<TokenAt> tokensAt(const std::vector<TokenTiming>& timings,
                              const std::function<std::string(int)>& spelling = textOf) {
    constexpr double frameSeconds = 0.08;
    std::vector<TokenAt> result;
    for (const TokenTiming& timing : timings)
        result.emplace_back(spelling(timing.tokenId), int(std::lround(timing.startTime / frameSeconds)));
    return result;
}

/// The sets of networks (see NemotronNetwork) that can find the tokens in the encoder's frames.
const std::vector<std::set<NemotronNetwork>> networkSets{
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
    std::optional<std::vector<TokenAt>> expected; // what the first set of networks finds
    for (const auto& networks : networkSets)
        for (const bool isRescuing : {false, true}) // decodes speech again that yields no words
            for (const bool encodesAhead : {true, false})
                for (const char* speculation : {"1", "No"}) { // "No" means the same as "0"
                    // Any value of this variable stops the encoder from working ahead, even "0".
                    const test::ScopedEnvironment ahead("VANTORAUDIO_DISABLE_TRIPLE_STAGE",
                                                        encodesAhead ? std::nullopt
                                                                     : std::optional<std::string>("0"));
                    const test::ScopedEnvironment speculative("VANTORAUDIO_ENABLE_SMART_SPECULATIVE",
                                                              speculation);
                    Script script;
                    script.words = {{frameId(1, 0), "a"},  {frameId(1, 3), "bc"}, {frameId(1, 4), "adf"},
                                    {frameId(1, 13), "e"}, {frameId(2, 2), "<"},  {frameId(2, 3), "g"},
                                    {frameId(3, 0), "ij"}, {frameId(3, 1), "ch"}, {frameId(3, 13), "d"}};
                    script.endlessFrames = {frameId(3, 0)}; // only ten tokens are taken from a frame
                    script.framesWithoutScores = {frameId(1, 6)};
                    // If the encoder works ahead, it encodes the next chunk while this one is decoded.
                    script.beforeStep = [&](int id) {
                        const int chunk = id / 100; // see `frameId`
                        const int expectedRuns = encodesAhead ? std::min(chunk + 1, 3) : chunk;
                        for (int i = 0; i < 5000 && script.encoderRuns < expectedRuns; ++i)
                            platform::sleepSeconds(0.001);
                        EXPECT_EQ(script.encoderRuns, expectedRuns);
                    };
                    Manager manager({}, {.blankRescueEnabled = isRescuing});
                    manager.loadFromShared(script.models(networks));
                    manager.process(sound(3 * chunkLength));
                    const auto heard = manager.finishWithTokenTimings();
                    constexpr int tokenCount = 22; // the last one is "d21": it has 21 before it
                    if (!expected) {
                        expected = tokensAt(heard.timings);
                        EXPECT_EQ(expected->size(), tokenCount - 1u) << "the language tag has no time";
                        EXPECT_EQ((std::vector(expected->begin(), expected->begin() + 3)),
                                  (std::vector<TokenAt>{{"a", 0}, {"b1", 3}, {"c2", 3}}));
                        EXPECT_EQ(expected->back(), TokenAt("d21", thirdChunk + 13));
                    }
                    EXPECT_EQ(tokensAt(heard.timings), *expected);
                    EXPECT_EQ(script.encoderRuns, 3);
                    EXPECT_EQ(manager.lastDecodeStats(), (Manager::DecodeStats{.tokenCount = tokenCount,
                                                                               .detectedLanguage = "de-DE",
                                                                               .processedChunks = 3}));
                }
}

TEST(MultilingualRecognizer, FavoursTheUsersWords) {
    for (const auto& networks : networkSets)
        for (const float boost : {1.f, 1.5f}) { // "Kim" needs more than 1 to win
            const bool hasScores = networks != std::set{decoderJointArgmax};
            Script script;
            script.kimIsSecondBest = {frameId(1, 5), frameId(2, 9)};
            script.words = {{frameId(1, 7), "a"}};
            Manager manager({}, decodeSpeechOnce);
            manager.setCustomVocabulary({CustomVocabularyTerm("Kim Lee", boost)}); // "Kim" begins this term
            manager.loadFromShared(script.models(networks)); // provides the tokens that the terms consist of
            manager.process(sound(2 * chunkLength));
            const auto heard = tokensAt(manager.getTokenTimings());
            if (boost > 1 && hasScores) // the 1 in "a1" counts the token before it
                EXPECT_THAT(
                    heard, ElementsAre(TokenAt("Kim", 5), TokenAt("a1", 7), TokenAt("Kim", secondChunk + 9)));
            else
                EXPECT_THAT(heard, ElementsAre(TokenAt("a", 7)));
        }
}

TEST(MultilingualRecognizer, TextContinuesWithOtherModels) {
    Script script;
    script.words = {{frameId(1, 0), "a"}, {frameId(2, 0), "b"}};
    Manager manager({}, decodeSpeechOnce);
    manager.loadFromShared(script.models({decoder, joint}));
    manager.process(sound(chunkLength + 100));
    EXPECT_EQ(manager.getPartialTranscript(), "a");
    auto models = script.models({decoderJoint});
    manager.loadFromShared(models);
    EXPECT_EQ(manager.getPartialTranscript(), "a");
    EXPECT_THROW(manager.loadFromShared({}), ASRError);
    manager.process(sound(chunkLength - 100)); // the remaining samples are still there
    // The memory of the new networks is empty, so they take the second chunk for the first.
    EXPECT_THAT(tokensAt(manager.getTokenTimings()), ElementsAre(TokenAt("a", 0), TokenAt("a", secondChunk)));

    const platform::TemporaryFolder folder;
    files::write(folder / "tokenizer.json", R"({"0": "▁other"})");
    models.tokenizer =
        std::make_shared<NemotronMultilingualTokenizer>(folder / "tokenizer.json", std::set<int>());
    manager.loadFromShared(models);
    EXPECT_EQ(manager.getPartialTranscript(), "") << "the tokens would now be other words";
}

TEST(MultilingualRecognizer, RetriesAFailedChunkFromACleanState) {
    struct Fault { ///< either a run of the encoder or the decoding of a frame fails
        int encoderRun = 0, frameId = 0;
    };
    const std::set<NemotronNetwork> oneByOne{decoder, joint}, batched{decoder, joint, jointNoEncProjBatched};
    for (const bool isStateful : {false, true})
        for (const auto& networks : {oneByOne, batched})
            for (const Fault fault : {Fault{.encoderRun = 2}, Fault{.encoderRun = 3},
                                      Fault{.frameId = frameId(1, 4)}, Fault{.frameId = frameId(2, 7)}}) {
                Script script;
                script.isStateful = isStateful;
                script.words = {{frameId(1, 0), "a"},
                                {frameId(1, 4), "bc"},
                                {frameId(2, 5), "ab"},
                                {frameId(2, 7), "e"},
                                {frameId(3, 2), "f"}};
                bool hasFailed = false;
                const auto failOnceIf = [&](bool isFault) {
                    if (isFault && !std::exchange(hasFailed, true)) throw std::runtime_error("no luck");
                };
                script.beforeEncoding = [&](int run) { failOnceIf(run == fault.encoderRun); };
                script.beforeStep = [&](int frameId) { failOnceIf(frameId == fault.frameId); };
                Manager manager({}, decodeSpeechOnce);
                manager.loadFromShared(script.models(networks));
                // "Kim" is favoured only after "b4", which is in frame 5 of the second chunk. It would be
                // found in frame 2 if the recogniser still remembered the "b4" of a failed try.
                script.kimIsSecondBest = {frameId(2, 2)};
                manager.setCustomVocabulary({CustomVocabularyTerm("b4 Kim", 1.5f)});
                EXPECT_THROW(manager.process(sound(3 * chunkLength)), std::runtime_error);
                manager.process(std::span<const float>()); // tries again
                // The digits count the earlier tokens.
                EXPECT_THAT(tokensAt(manager.finishWithTokenTimings().timings),
                            ElementsAre(TokenAt("a", 0), TokenAt("b1", 4), TokenAt("c2", 4),
                                        TokenAt("a3", secondChunk + 5), TokenAt("b4", secondChunk + 5),
                                        TokenAt("e5", secondChunk + 7), TokenAt("f6", thirdChunk + 2)))
                    << isStateful << networks.size() << " " << fault.encoderRun << " " << fault.frameId;
                EXPECT_EQ(manager.lastDecodeStats().processedChunks, 3);
            }
}

TEST(MultilingualRecognizer, DecodesSpeechWithoutWordsAgain) {
    struct Case {
        std::map<int, std::string> firstTry = {}, secondTry = {{3, "a"}}; ///< words by frame
        int missedSpeech = 0; ///< how many stretches of speech yielded no words in the first try
        int rescues = 0;      ///< how many of them yielded words in the second
        std::vector<TokenAt> heard;
    };
    // Speech is in frames 5 and 6. The second try begins at frame 2, so its frame 3 is frame 5 of the chunk.
    // Each try counts only its own tokens.
    const Case cases[]{
        // Words that are found after the end of the speech are moved there, to frame 7.
        {.secondTry = {{3, "a"}, {9, "b"}}, .missedSpeech = 1, .rescues = 1, .heard = {{"a", 5}, {"b1", 7}}},
        {.secondTry = {}, .missedSpeech = 1},
        // Words belong to the speech from one frame before it to five frames after it.
        {.firstTry = {{3, "c"}}, .missedSpeech = 1, .rescues = 1, .heard = {{"c", 3}, {"a", 5}}},
        {.firstTry = {{4, "c"}}, .heard = {{"c", 4}}},
        {.firstTry = {{11, "c"}}, .heard = {{"c", 11}}},
        {.firstTry = {{12, "c"}}, .missedSpeech = 1, .rescues = 1, .heard = {{"a", 5}, {"c", 12}}},
        // A full stop isn't a word, and neither is a language tag.
        {.firstTry = {{6, "."}}, .missedSpeech = 1, .rescues = 1, .heard = {{"a", 5}, {".", 6}}},
        {.firstTry = {{6, "."}}, .secondTry = {{3, "<"}}, .missedSpeech = 1, .heard = {{".", 6}}},
    };
    for (const auto& [firstTry, secondTry, missedSpeech, rescues, heard] : cases) {
        Script script;
        script.countsRuns = true;
        for (const auto& [frame, words] : firstTry) script.words[frameId(1, frame)] = words;
        for (const auto& [frame, words] : secondTry) script.words[frameId(2, frame)] = words;
        Manager manager;
        manager.loadFromShared(script.models({decoderJoint}));
        std::vector<std::string> partials;
        manager.setPartialCallback([&](const std::string& text) { partials.push_back(text); });
        manager.process(loudBetween(5, 7));
        EXPECT_EQ(manager.detectedBlankSpanCount(), missedSpeech);
        EXPECT_EQ(manager.blankRescueCount(), rescues);
        EXPECT_EQ(manager.chunkCount(), 1);
        EXPECT_EQ(tokensAt(manager.getTokenTimings()), heard);
        const std::string text = manager.finish();
        ASSERT_FALSE(partials.empty());
        EXPECT_EQ(partials.back(), text);
        EXPECT_EQ(manager.lastDecodeStats().processedChunks, 1);
    }
}

TEST(MultilingualRecognizer, RepeatsTheChunkIfTheSecondTryFails) {
    Script script;
    script.countsRuns = true;
    // The encoder's run 1 finds no words in the speech, which is in frames 5 and 6. So the sound is encoded
    // again from frame 2 on, three frames before the speech. Of the runs 2 and 3 that this takes, run 3
    // fails. Runs 4 to 6 repeat all this.
    script.words = {{frameId(1, 12), "c"}, {frameId(2, 3), "a"}, {frameId(4, 12), "c"}, {frameId(5, 3), "a"}};
    script.beforeEncoding = [](int run) {
        if (run == 3) throw std::runtime_error("no luck");
    };
    Manager manager;
    manager.loadFromShared(script.models({decoderJoint}));
    EXPECT_THROW(manager.process(loudBetween(5, 7)), std::runtime_error);
    EXPECT_THAT(tokensAt(manager.getTokenTimings()), ElementsAre(TokenAt("c", 12)));
    manager.process(std::span<const float>());
    EXPECT_THAT(tokensAt(manager.getTokenTimings()), ElementsAre(TokenAt("a", 5), TokenAt("c", 12)));
    EXPECT_EQ(manager.blankRescueCount(), 1);
}

TEST(MultilingualRecognizer, FinishCanBeRepeatedIfTheSecondTryFails) {
    Script script;
    script.countsRuns = true;
    // The encoder's run 1 finds no words in the speech, so `finish` decodes the speech again, which takes two
    // runs. The first `finish` fails in run 2. The second one succeeds in run 3, but fails in run 4. The
    // third one needs runs 5 and 6.
    script.words = {{frameId(5, 3), "a"}};
    script.beforeEncoding = [](int run) {
        if (run == 2 || run == 4) throw std::runtime_error("no luck");
    };
    Manager manager;
    manager.loadFromShared(script.models({decoderJoint}));
    manager.process(loudBetween(10, framesPerChunk));
    for (int i = 0; i < 2; ++i) EXPECT_THROW(manager.finish(), std::runtime_error);
    EXPECT_EQ(manager.finish(), "a");
    EXPECT_EQ(manager.detectedBlankSpanCount(), 1);
}

TEST(MultilingualRecognizer, DecodesCompleteChunksAndTheRestInFinish) {
    Script script;
    script.words = {{frameId(1, 0), "a"}, {frameId(2, 0), "b"}, {frameId(3, 0), "c"}};
    Manager manager({}, decodeSpeechOnce);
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
    EXPECT_EQ(manager.finish(), "a b1 c2") << "the digits count the words before";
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
    EXPECT_EQ(manager.finish(), "") << "even a cancelled task can reset the stream";
    EXPECT_EQ(manager.chunkCount(), 3) << "a reset doesn't change the total";
    manager.cleanup();
    EXPECT_THROW(manager.process(sound()), ASRError);
}

TEST(MultilingualRecognizer, SkipsQuietChunksAfterAnotherQuietOne) {
    Script script;
    script.words = {{frameId(3, 0), "a"}}; // the third chunk that the networks get
    Manager manager({}, {.vadRmsThreshold = 0.01f, .blankRescueEnabled = false});
    manager.loadFromShared(script.models({decoderJoint}));
    std::vector<float> samples = sound(5 * chunkLength);
    std::fill(samples.begin() + chunkLength, samples.end() - chunkLength, 0.f);
    manager.process(samples);
    EXPECT_EQ(manager.vadSkipCount(), 2) << "of three quiet chunks";
    EXPECT_EQ(manager.chunkCount(), 5);
    constexpr int fifthChunk = 4 * framesPerChunk; // the third that isn't skipped
    EXPECT_THAT(tokensAt(manager.getTokenTimings()), ElementsAre(TokenAt("a", fifthChunk)));

    Manager eager({}, {.vadRmsThreshold = 0.01f, .vadHangoverChunks = 0});
    eager.loadFromShared(script.models({decoderJoint}));
    eager.process(sound());
    EXPECT_EQ(eager.vadSkipCount(), 0) << "it was loud";
}

TEST(MultilingualRecognizer, KeepsTheSoundIfProcessingIsCancelled) {
    Script script;
    script.words = {{frameId(1, 0), "a"}};
    const platform::Cancellation cancellation;
    cancellation.cancel();
    Manager manager({}, decodeSpeechOnce);
    const auto processCancelled = [&] {
        const platform::CancellationScope scope(cancellation);
        EXPECT_THROW(manager.process(sound()), platform::CancellationError);
    };
    processCancelled();
    manager.loadFromShared(script.models({decoderJoint}));
    EXPECT_EQ(manager.finish(), "") << "without models, the sound isn't kept";
    processCancelled();
    EXPECT_EQ(manager.finish(), "a");
}

TEST(MultilingualRecognizer, TheChosenLanguageCountsAsDetectedWithAForcedPrefix) {
    Script script;
    Manager manager({}, decodeSpeechOnce);
    EXPECT_EQ(manager.promptId(), defaultPromptId);
    auto models = script.models({decoder, joint});
    constexpr int germanPromptId = 7;
    models.config.promptDictionary = {{"de-DE", germanPromptId}};
    manager.loadFromShared(models);
    manager.setForcedPrefix(true); // decoding starts as if the language's tag had been found
    manager.setLanguage("de-DE");
    EXPECT_EQ(manager.promptId(), germanPromptId);
    EXPECT_EQ(manager.detectedLanguage(), "de-DE");
    script.promptId = germanPromptId;
    manager.process(sound());
    manager.reset();
    EXPECT_EQ(manager.detectedLanguage(), "de-DE");
    manager.setLanguage(std::nullopt);
    EXPECT_EQ(manager.promptId(), defaultPromptId);
}

TEST(MultilingualRecognizer, TidiesTheBeginningAndTheEndOfAText) {
    const struct {
        const char *text, *language, *tidy;
    } cases[]{{"  hello world ", "en", "Hello world."},
              {"你好", "zh-CN", "你好。"},
              {"你好", "ZH", "你好."}, // only "zh" in lower case is Chinese
              {"ok…", "en", "Ok…"},
              {"   ", "en", "   "}};
    for (const auto& [text, language, tidy] : cases)
        EXPECT_EQ(Manager::tidyTerminalPunctuation(text, language), tidy);
}

namespace {

/// A folder with the files of an encoder and other small networks. They hear "hello" when it gets loud, and
/// "world" when it gets quiet again.
class NetworkFolder {
public:
    explicit NetworkFolder(const std::set<NemotronNetwork>& networks) {
        files::write(folder_ / "metadata.json",
                     R"({"mel_features": 4, "vocab_size": 2, "encoder_dim": 1, "decoder_hidden": 1,
                         "decoder_layers": 1, "cache_channel_shape": [2], "cache_time_shape": [2]})");
        files::write(folder_ / "tokenizer.json", R"({"0": "▁hello", "1": "▁world"})");
        writeEncoder();
        for (const NemotronNetwork network : networks) writeTokenNetwork(network);
    }
    const platform::Path& path() const { return folder_.path(); }
    /// Replaces a network, or adds it.
    void write(NemotronNetwork network, const ConstantNetwork& newNetwork) const {
        for (const auto& [name, content] : newNetwork.contents(NemotronNetworkFiles::compiledName(network))) {
            files::createFolder((folder_ / name).parent_path());
            files::write(folder_ / name, content);
        }
    }

private:
    /// Writes an encoder that returns the loudness of each frame as `encoded`, and the same 640 times as
    /// `encoder_proj`. In `mel`, the first 9 columns belong to the previous chunk, and the others to the
    /// frames, 8 to each.
    void writeEncoder() const {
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
    }

    void writeTokenNetwork(NemotronNetwork network) const {
        const std::string decoderInputs =
            "tensor<fp32, [1, 1, 1]> h_in, tensor<fp32, [1, 1, 1]> c_in, tensor<int32, [1, 1]> token, "
            "tensor<int32, [1]> token_length";
        const std::string decoderBody = R"(
            tensor<fp32, [1, 1, 1]> h_out = add(x = h_in, y = fp32(1));
            tensor<fp32, [1, 1, 1]> c_out = add(x = c_in, y = fp32(1));
            tensor<fp32, [1, 1]> number = cast(dtype = string("fp32"), x = token);
            tensor<fp32, [1, 1, 1]> last = reshape(shape = tensor<int32, [3]>([1, 1, 1]), x = number);)";
        if (network == decoder)
            return write(network, decoderInputs, decoderBody + R"(
            tensor<fp32, [1, 2, 1]> decoder_out = tile(reps = tensor<int32, [3]>([1, 2, 1]), x = last);)",
                         "decoder_out, h_out, c_out");

        const bool isFused = network != joint && network != jointNoEncProjBatched; // with `decoder`
        std::string inputs = isFused ? decoderInputs : "tensor<fp32, [1, 2, 1]> decoder";
        std::string body = isFused ? decoderBody : R"(
            tensor<fp32, [1, 1, 1]> last = reduce_max(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = decoder);)";
        // These two take frames that the encoder has already projected: N at once.
        const bool takesProjected = network == jointNoEncProjBatched || network == decoderJointNoEncProj;
        const std::string frames = takesProjected ? "encoder_proj" : "encoder";
        inputs += (takesProjected ? ", tensor<fp32, [1, N, 640]> " : ", tensor<fp32, [1, 1, 1]> ") + frames;
        body += R"(
            tensor<fp32, [1, N, 1]> loudness = reduce_max(axes = tensor<int32, [1]>([2]), keep_dims = bool(true), x = )" +
                frames + ");";
        // Token 0 is "hello", 1 is "world", and 2 is the blank. In loud frames, "hello" follows the blank. In
        // quiet frames, "world" follows "hello". All other frames are blank.
        body += R"(
            tensor<bool, [1, N, 1]> is_loud = greater(x = loudness, y = fp32(-3));
            tensor<bool, [1, N, 1]> is_quiet = logical_not(x = is_loud);
            tensor<bool, [1, 1, 1]> is_after_blank = equal(x = last, y = fp32(2));
            tensor<bool, [1, 1, 1]> is_after_hello = equal(x = last, y = fp32(0));
            tensor<bool, [1, N, 1]> is_hello = logical_and(x = is_loud, y = is_after_blank);
            tensor<bool, [1, N, 1]> is_world = logical_and(x = is_quiet, y = is_after_hello);
            tensor<fp32, [1, N, 1]> hello = select(cond = is_hello, a = fp32(100), b = fp32(0));
            tensor<fp32, [1, N, 1]> world = select(cond = is_world, a = fp32(100), b = fp32(0));
            tensor<fp32, [1, N, 1]> blank = fill(shape = tensor<int32, [3]>([1, N, 1]), value = fp32(50));
            tensor<fp32, [1, N, 3]> scores = concat(axis = int32(2), interleave = bool(false), values = (hello, world, blank));
            tensor<fp32, [1, N, 1, 3]> logits = reshape(shape = tensor<int32, [4]>([1, N, 1, 3]), x = scores);)";
        std::string outputs = isFused ? "logits, h_out, c_out" : "logits";
        if (network == decoderJointArgmax) {
            body += R"(
            tensor<int32, [1, 1, 1]> token_id = reduce_argmax(axis = int32(3), keep_dims = bool(false), x = logits);)";
            outputs = "token_id, h_out, c_out";
        }
        const std::string framesAtOnce = network == jointNoEncProjBatched ? "4" : "1";
        write(network, platform::text::replacing(inputs, "N", framesAtOnce),
              platform::text::replacing(body, "N", framesAtOnce), outputs);
    }

    void write(NemotronNetwork network, const std::string& inputs, const std::string& body,
               const std::string& outputs) const {
        const platform::Path folder = folder_ / NemotronNetworkFiles::compiledName(network);
        files::createFolder(folder);
        files::write(folder / "model.mil", "program(1.3)\n{\nfunc main<ios17>(" + inputs + ") {\n" + body +
                                               "\n} -> (" + outputs + ");\n}\n");
    }

    const platform::TemporaryFolder folder_;
};
const ConstantNetwork::Port tokenInput{.name = "token", .shape = {1, 1}, .isInteger = true};
/// Sound that gets loud in frame 5, where these networks hear "hello", and quiet in frame 18, where they hear
/// "world".
const std::vector<float> helloWorld = loudBetween(5, 18, /*chunks=*/2);

} // namespace

TEST(NemotronNetworkFiles, PackagesAreCompiledOnce) {
    const platform::TemporaryFolder folder;
    files::copy(test::testData() / "Platform/Models/Converted/slices/slices.mlpackage",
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
    const platform::MLModelConfiguration base{.computeUnits = Units::cpuAndNeuralEngine,
                                              .allowLowPrecisionAccumulationOnGPU = true};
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
        const bool isOverridden = units != base.computeUnits;
        EXPECT_EQ(chosen.allowLowPrecisionAccumulationOnGPU, !isOverridden)
            << "chosen units come with default settings";
        EXPECT_EQ(log.size(), message ? 1u : 0u);
        EXPECT_THAT(log.empty() ? "" : log[0], HasSubstr(message ? message : ""));
    }
}

TEST(MultilingualRecognizer, TurnsSoundIntoTextWithTheNetworksOfAFolder) {
    for (const auto& networks : networkSets) {
        const NetworkFolder folder(networks);
        Manager own, sharing;
        own.loadModels(folder.path());
        sharing.loadFromShared(SharedNemotronMultilingualModels::preloadShared(folder.path()));
        for (Manager* recognizer : {&own, &sharing}) {
            recognizer->process(helloWorld);
            const Manager::TimedText heard = recognizer->finishWithTokenTimings();
            EXPECT_EQ(heard.text, "hello world");
            const auto spelling = [](int token) { return token == 0 ? "hello" : "world"; };
            EXPECT_THAT(tokensAt(heard.timings, spelling),
                        ElementsAre(TokenAt("hello", 5), TokenAt("world", 18)));
            const bool searchesSeveralFramesAtOnce = recognizer->specWindowsTotal() > 0;
            EXPECT_EQ(searchesSeveralFramesAtOnce, networks.contains(jointNoEncProjBatched));
        }
    }
}

TEST(MultilingualRecognizer, NeedsNetworksThatFindTokens) {
    const NetworkFolder onlyEncoder({});
    std::vector<std::string> log;
    const platform::LogCapture capture([&](const auto& entry) { log.push_back(entry.message); });
    Manager manager({}, decodeSpeechOnce);
    manager.loadModels(onlyEncoder.path());
    EXPECT_THAT(
        log,
        ElementsAre(HasSubstr("Loading Nemotron multilingual"),
                    HasSubstr("1120ms chunks, vocab=2, 128 prompts, default=101"),
                    HasSubstr("Smart-spec: assets missing (joint_noencproj_batched.mlpackage); falling back"),
                    HasSubstr("Model warm-up complete"), HasSubstr("loaded successfully (1120ms chunks).")));
    EXPECT_THROW(manager.process(sound()), ASRError);
    // `jointNoEncProjBatched` can't find tokens without a decoder. In the message, B1 and B3 are
    // `decoderJoint` and `decoderJointNoEncProj`.
    for (const NetworkFolder& folder : {NetworkFolder({}), NetworkFolder({jointNoEncProjBatched})})
        EXPECT_THAT(
            test::failure<ASRError>([&] { SharedNemotronMultilingualModels::preloadShared(folder.path()); }),
            HasSubstr(": provide a fused decoder_joint (B1/B3) or both bare decoder"));
}

/// A recogniser that has loaded good networks, and a folder that it will refuse.
class MultilingualLoadingTest : public testing::Test {
protected:
    const NetworkFolder folder{/*networks=*/{}}; ///< only an encoder
    Manager manager{{}, decodeSpeechOnce};

    void SetUp() override { manager.loadModels(NetworkFolder({decoderJoint}).path()); }
    void load() { manager.loadModels(folder.path()); }
    void preload() const { SharedNemotronMultilingualModels::preloadShared(folder.path()); }
    void expectRefusal() {
        EXPECT_THROW(load(), platform::Error);
        manager.process(helloWorld);
        EXPECT_EQ(manager.finish(), "hello world") << "the good networks remain in use";
        manager.reset();
    }
};

TEST_F(MultilingualLoadingTest, RefusesInvalidOrMissingFiles) {
    const platform::Path metadata = folder.path() / "metadata.json",
                         tokenizer = folder.path() / "tokenizer.json";
    const std::string settings = files::read(metadata);
    for (const char* invalid : {R"({"chunk_mel_frames": 0})", R"({"total_mel_frames": 5})",
                                R"({"default_prompt_id": 99999999999})", R"({"encoder_dim": -1})"}) {
        files::write(metadata, invalid);
        EXPECT_THROW(preload(), ASRError) << invalid;
        expectRefusal();
    }
    files::remove(metadata);
    expectRefusal();
    files::write(metadata, settings);
    files::remove(tokenizer);
    expectRefusal();
}

TEST_F(MultilingualLoadingTest, RefusesNetworksWithOtherInputs) {
    const struct {
        NemotronNetwork network;
        std::vector<ConstantNetwork::Port> inputs;
        const char* missing;
    } cases[]{{decoderJoint, {tokenInput, {"h_in", {1, 1, 1}}}, "encoder of shape [1, 1, 1]"},
              {decoderJoint, {{"other", {1, 1}}}, "token of shape [1, 1]"},
              {decoderJoint, {tokenInput, {"h_in", {2, 1, 1}}}, "h_in of shape [1, 1, 1]"},
              {encoder, {{"mel", {1, 4, 65}}}, "mel of shape [1, 4, 121]"},
              {encoder, {{"mel", {1, 4, 121}}}, "prompt_id of shape [1]"}};
    for (const auto& [network, inputs, missing] : cases) {
        folder.write(network, {.inputs = inputs, .outputs = {{"result", {1}}}});
        const std::string fault = NemotronNetworkFiles::compiledName(network) + " has no input " + missing;
        EXPECT_THAT(test::failure<AsrModelsError>([&] { preload(); }), HasSubstr(fault));
        EXPECT_THAT(test::failure<AsrModelsError>([&] { load(); }), HasSubstr(fault));
        expectRefusal();
    }
}

TEST(MultilingualRecognizer, PrefersTheNewFoldersNetworksToThePreviousOnes) {
    // The user's terms require scores, which `decoderJoint` returns, but `decoderJointArgmax` doesn't.
    Manager manager({}, decodeSpeechOnce);
    manager.setCustomVocabulary({CustomVocabularyTerm("hello")});

    const NetworkFolder onlyHello({decoderJointArgmax}), good({decoderJointArgmax, decoderJoint});
    const std::vector<int> helloIsBest{5, 0, 0}; // the scores of "hello", "world" and the blank
    onlyHello.write(decoderJoint,
                    {.inputs = {tokenInput,
                                {.name = "token_length", .shape = {1}, .isInteger = true},
                                {"h_in", {1, 1, 1}},
                                {"c_in", {1, 1, 1}},
                                {"encoder", {1, 1, 1}}},
                     .outputs = {{.name = "logits", .shape = {1, 1, 1, 3}, .values = helloIsBest},
                                 {"h_out", {1, 1, 1}},
                                 {"c_out", {1, 1, 1}}}});
    manager.loadModels(onlyHello.path());
    manager.process(helloWorld);
    EXPECT_THAT(manager.finish(), testing::StartsWith("hello hello"));
    const auto expectHelloWorld = [&](const NetworkFolder& folder) {
        manager.loadModels(folder.path());
        manager.process(helloWorld);
        EXPECT_EQ(manager.finish(), "hello world");
    };
    expectHelloWorld(good);
    for (const auto& networks : networkSets) {
        manager.loadModels(onlyHello.path());
        expectHelloWorld(NetworkFolder(networks));
    }
    // If a folder has only an encoder, the other networks of the previous folder remain in use.
    expectHelloWorld(NetworkFolder({}));

    // If the network with scores can't be used, the text is found without favouring the user's terms.
    const NetworkFolder withoutScores({decoderJointArgmax});
    withoutScores.write(decoderJoint, {.inputs = {{"other", {1, 1}}}, .outputs = {{"logits", {1}}}});
    expectHelloWorld(withoutScores);
}

TEST(MultilingualRecognizer, TranscribesWhileOtherNetworksLoad) {
    const NetworkFolder old({decoderJoint}), next({decoderJoint});
    const platform::Path tokenizer = next.path() / "tokenizer.json";
    const std::string pieces = files::read(tokenizer);
    files::remove(tokenizer);
    // Loading waits until the pieces are written into this pipe.
    ASSERT_EQ(mkfifo(tokenizer.c_str(), 0600), 0);
    Manager manager({}, decodeSpeechOnce);
    manager.loadModels(old.path());
    const platform::Task<> loading([&] { manager.loadModels(next.path()); });
    std::ofstream pipe(tokenizer); // waits until the pipe is being read
    manager.process(helloWorld);
    EXPECT_EQ(manager.finish(), "hello world");
    manager.cleanup();
    pipe << pieces;
    pipe.close();
    EXPECT_THROW(loading.value(), platform::CancellationError);
    EXPECT_THROW(manager.process(sound()), ASRError) << "`cleanup` has cancelled the loading";
}
