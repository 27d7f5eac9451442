#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteManager.h"
#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteSpeakers.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
namespace config = NemotronTranscribeLiteConfig;
namespace files = platform::files;
using platform::MLFeatureProvider;
using platform::MLMultiArray;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr int frameSamples = 1280; // of an encoder frame, which lasts 80 ms

/// How many encoder frames of sound each network got in each of its windows.
struct WindowLengths {
    std::vector<int> encoder, ctcHead;
};

/// Returns networks that hear the word "loud" in each encoder frame that isn't silent.
NemotronTranscribeLiteModels scriptedModels(WindowLengths& lengths) {
    constexpr int loud = 1, silent = 2; // states of a frame
    const auto encoder = [&lengths](const MLFeatureProvider& input, const auto*, const auto&) {
        const MLMultiArray mel = *input.multiArray("mel");
        EXPECT_EQ(mel.shape(), (MLMultiArray::Shape{1, 128, 4800}));
        const int length = int((*input.multiArray("enc_len"))[0]);
        lengths.encoder.push_back(length);
        const MLMultiArray states({1, 1280, 600}, platform::MLMultiArrayDataType::float16);
        for (int frame = 0; frame < length; ++frame) {
            constexpr int band = 5; // contains the pitch of `addTone`
            double loudness = 0;
            for (int i = 0; i < 8; ++i) loudness += mel[{0, band, frame * 8 + i}];
            states.set({0, 0, frame}, loudness > 0 ? loud : silent);
        }
        return scripted::features({{"states", states}});
    };
    const auto head = [&lengths](const MLFeatureProvider& input, const auto*, const auto&) {
        const MLMultiArray states = *input.multiArray("states");
        EXPECT_EQ(states.shape(), (MLMultiArray::Shape{1, 1280, 600}));
        const int length = int((*input.multiArray("enc_len"))[0]);
        lengths.ctcHead.push_back(length);
        const MLMultiArray tokens({1, 1200}, platform::MLMultiArrayDataType::int32);
        tokens.fill(config::blankId);
        constexpr int loudWord = 0;                  // the only one in the vocabulary
        for (int frame = 0; frame < length; ++frame) // each has two tokens; the second one is the word
            if (states[{0, 0, frame}] == loud) tokens.set({0, 2 * frame + 1}, loudWord);
        return scripted::features({{"token_id", tokens}});
    };
    const AudioMelSpectrogram mel;
    std::vector<float> filters;
    for (std::size_t row = 0; row < 128; ++row)
        for (std::size_t column = 0; column < 257; ++column)
            filters.push_back(mel.getFilterbank()(row, column));
    return {
        platform::MLModel({}, encoder), platform::MLModel({}, head), {"▁loud"}, mel.getHannWindow(), filters};
}

constexpr int toneFrames = 2;
void addTone(std::vector<float>& sound, double startSeconds) {
    const auto start = std::size_t(startSeconds * 16000);
    for (std::size_t i = 0; i < toneFrames * frameSamples; ++i) sound[start + i] = std::sin(float(i) * 0.1f);
}

} // namespace

TEST(TranscribeLite, NeedsTwentyMilliseconds) {
    WindowLengths lengths;
    NemotronTranscribeLiteManager transcriber(scriptedModels(lengths));
    EXPECT_THROW(transcriber.transcribe(std::vector<float>(319)), ASRError);
    EXPECT_EQ(transcriber.transcribe(std::vector<float>(320)).durationSeconds, 0.02);
    EXPECT_THAT(lengths.encoder, ElementsAre(1));
    EXPECT_THAT(lengths.ctcHead, ElementsAre(1));
}

TEST(TranscribeLite, TranscribesLongRecordingsWithoutSeams) {
    WindowLengths lengths;
    NemotronTranscribeLiteManager transcriber(scriptedModels(lengths));
    // A window has 500 frames (40 s), and also gets up to 50 frames of the sound before and after it.
    constexpr int window = 500, context = 50;
    constexpr std::size_t moreSamples = 160; // begin another frame
    transcriber.transcribe(std::vector<float>(window * frameSamples + moreSamples));
    EXPECT_THAT(lengths.encoder, ElementsAre(window + 1, context + 1)); // both end with the other frame
    EXPECT_THAT(lengths.ctcHead, ElementsAre(window + 1, context + 1));

    std::vector<float> sound((window + 125) * frameSamples + moreSamples);
    const double tones[]{10.4, 39.92, 44}; // the second one is in both windows
    for (const double start : tones) addTone(sound, start);
    lengths = {};
    const NemotronTranscribeLiteResult result = transcriber.transcribe(sound);
    EXPECT_THAT(lengths.encoder, ElementsAre(window + context, context + 125 + 1));
    EXPECT_THAT(lengths.ctcHead, ElementsAre(window + context, context + 125 + 1));
    ASSERT_GE(result.words.size(), std::size(tones) * toneFrames) << "a word for each frame of a tone";
    for (const auto& word : result.words) {
        EXPECT_EQ(word.text, "loud");
        // A tone may also be heard in the frames next to it. A word begins in the middle of its frame, so up
        // to 1.5 frames after the tone.
        const auto isNear = [&](double toneStart) {
            constexpr double frame = 0.08;
            return word.start > toneStart - frame && word.start < toneStart + (toneFrames + 1.5) * frame;
        };
        EXPECT_TRUE(std::ranges::any_of(tones, isNear)) << word.start << " s isn't near a tone";
    }
    EXPECT_EQ(result.turns().size(), 1u);
    EXPECT_GT(result.rtfx(), 0);
}

TEST(TranscribeLite, JoinsPiecesIntoWords) {
    constexpr int hel = 0, lo = 1, wordMark = 2, unknown = 3, world = 4, blank = config::blankId;
    const auto wordsFrom = [&](std::vector<int> tokens) {
        tokens.resize(12, blank); // two for each of 6 frames
        WindowLengths lengths;
        NemotronTranscribeLiteModels models = scriptedModels(lengths);
        models.vocabulary = {"▁hel", "lo", "▁", "<unk>", "▁world"};
        models.ctcHead = platform::MLModel({}, [&](const MLFeatureProvider&, const auto*, const auto&) {
            return scripted::features({{"token_id", MLMultiArray::ofInts({1, 12}, tokens)}});
        });
        return NemotronTranscribeLiteManager(models).transcribe(std::vector<float>(6 * frameSamples)).words;
    };
    using Words = std::vector<NemotronTranscribeLiteWord>;
    constexpr double tokenSeconds = 0.04;
    EXPECT_EQ(wordsFrom({hel, hel, blank, lo, world}), (Words{{"hello", 0}, {"world", 4 * tokenSeconds}}));
    EXPECT_EQ(wordsFrom({hel, lo, unknown, lo}), (Words{{"hellolo", 0}})) << "\"lo\" was said twice";
    EXPECT_EQ(wordsFrom({hel, wordMark, lo}), (Words{{"hel", 0}, {"lo", tokenSeconds}}));
    // Skips tokens that aren't in the vocabulary, and a word without letters.
    EXPECT_EQ(wordsFrom({world, -1, 5, wordMark}), (Words{{"world", 0}}));
}

TEST(TranscribeLite, AssignsSpeakersToWords) {
    using NemotronTranscribeLiteSpeakers::speakers;
    constexpr int speakerCount = 8;
    // Speaker 3 talks from 0 to 4 s, and speaker 5 from 4.8 to 8 s. At the start, speaker 1 is louder.
    const auto speakersWith = [&](int framesOfSpeaker1) {
        constexpr int frameCount = 800, encoderFrames = 200; // 8 s and 16 s, in frames of 10 and 80 ms
        std::vector<float> probabilities(frameCount * speakerCount);
        for (int frame = 0; frame < frameCount; ++frame) {
            float* const probabilityOf = &probabilities[std::size_t(frame * speakerCount)];
            if (frame < 400) probabilityOf[3] = 0.8f;
            if (frame >= 480) probabilityOf[5] = 0.8f;
            if (frame < framesOfSpeaker1) probabilityOf[1] = 1;
        }
        // Nobody talks at 4.2 and 4.6 s, so the nearest speaker counts. After 8 s, it's the last one.
        const std::vector<NemotronTranscribeLiteWord> words{{"a", 0}, {"b", 4.2}, {"c", 4.6}, {"d", 20}};
        return speakers(words, probabilities, frameCount, encoderFrames, speakerCount);
    };
    // Speech is measured in encoder frames of 80 ms, so the next shorter duration than 2 s is 1.92 s.
    EXPECT_THAT(speakersWith(200), ElementsAre(1, 3, 5, 5));
    EXPECT_THAT(speakersWith(192), ElementsAre(3, 3, 5, 5)) << "speakers of less than 2 s don't count";
    const std::vector<NemotronTranscribeLiteWord> words{{"a", 1}};
    EXPECT_THAT(speakers(words, {}, /*diarizerFrames=*/0, /*encoderFrames=*/20, speakerCount),
                ElementsAre(0));
}

TEST(TranscribeLite, TranscribesAndDiarizesInParallel) {
    WindowLengths lengths;
    std::vector<float> sound(10 * 16000);
    addTone(sound, 1);
    addTone(sound, 8);
    const auto models = scriptedModels(lengths);
    // Speaker 4 talks for 5 s, then speaker 2.
    NemotronTranscribeLiteManager transcriber(models, [&](std::span<const float> audio, auto) {
        constexpr std::size_t speakerCount = 8;
        Nemotron3ChunkResult heard;
        heard.frameCount = std::int64_t(audio.size() / 160);
        heard.probabilities.resize(std::size_t(heard.frameCount) * speakerCount);
        for (std::size_t frame = 0; frame < 1000; ++frame)
            heard.probabilities[frame * speakerCount + (frame < 500 ? 4 : 2)] = 1;
        return heard;
    });
    const NemotronTranscribeLiteResult result = transcriber.transcribeWithSpeakers(sound);
    const auto turns = result.turns();
    ASSERT_EQ(turns.size(), 2u);
    EXPECT_EQ(turns[0].speaker, 4);
    EXPECT_EQ(turns[1].speaker, 2);
    EXPECT_TRUE(result.timings.diarizerSeconds);

    NemotronTranscribeLiteManager failing(
        models, [](auto, auto) -> Nemotron3ChunkResult { throw std::runtime_error("no speakers"); });
    EXPECT_THROW(failing.transcribeWithSpeakers(sound), std::runtime_error);
}

TEST(TranscribeLite, ConvertsResultsToTurnsAndJson) {
    constexpr int anna = 0, ben = 1;
    const NemotronTranscribeLiteResult result{
        .words = {{"a", 0, anna}, {"b", 1, anna}, {"c", 2, ben}, {"d", 3, anna}, {"e", 4, {}}},
        .durationSeconds = 5,
        .timings = {}};
    ASSERT_EQ(result.turns().size(), 4u);
    EXPECT_EQ(result.turns()[0].text(), "a b");
    EXPECT_EQ(result.text(), "a b c d e");
    EXPECT_EQ(result.rtfx(), 0);
    for (const auto& word : result.words)
        EXPECT_EQ(NemotronTranscribeLiteWord::fromJson(word.toJson()), word);
    EXPECT_EQ(NemotronTranscribeLiteWord::fromJson(
                  platform::Json::parse(R"({"text": "x", "start": 1, "speaker": null, "more": 2})")),
              (NemotronTranscribeLiteWord{"x", 1}));
}

TEST(TranscribeLite, RejectsInvalidFolders) {
    const platform::TemporaryFolder folder;
    const auto failure = [&] {
        try {
            NemotronTranscribeLiteModels::load(folder.path());
        } catch (const ASRError& error) {
            return std::string(error.what());
        }
        return std::string();
    };
    EXPECT_THAT(failure(), HasSubstr("not found: coreml/lite_encoder_w48.mlmodelc"));
    files::createFolder(folder / "coreml");
    files::createFolder(folder / "assets");
    for (const char* name : {"lite_encoder_w48", "lite_ctc_head_w48"}) // any network will do
        files::copy(test::resources() / "speech-mini/MelSpectrogram.mlmodelc",
                    folder / "coreml" / (std::string(name) + ".mlmodelc"));
    files::write(folder / "assets/vocab.json", "{}");
    EXPECT_THAT(failure(), HasSubstr("Failed to parse vocab.json (expected a JSON array)"));
    files::write(folder / "assets/vocab.json", R"(["a"])");
    const auto floats = [](std::size_t count) { return std::string(count * sizeof(float), '\0'); };
    files::write(folder / "assets/mel_window.bin", floats(400) + "??");
    files::write(folder / "assets/mel_filterbank.bin", floats(128 * 257));
    EXPECT_THAT(failure(), HasSubstr("mel_window.bin is not a float32 table"));
    files::write(folder / "assets/mel_window.bin", floats(401));
    EXPECT_THAT(failure(), HasSubstr("Unexpected mel table sizes: window 401, filterbank 32896"));
    files::write(folder / "assets/mel_window.bin", floats(400));
    EXPECT_THAT(failure(), HasSubstr("Unexpected vocabulary size 1, expected 23862"));
    constexpr std::size_t tokenCount = 23862;
    std::string vocabulary = "[\"a\"";
    for (std::size_t i = 1; i < tokenCount; ++i) vocabulary += ",\"b\"";
    files::write(folder / "assets/vocab.json", vocabulary + "]");
    EXPECT_EQ(NemotronTranscribeLiteModels::load(folder.path()).vocabulary.size(), tokenCount);
}
