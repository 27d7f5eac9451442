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

struct Lengths {
    std::vector<int> encoder, ctcHead;
};

/// The first channel of each frame's states depends on the sound, and the head turns it into a token. So a
/// misplaced frame changes the text.
NemotronTranscribeLiteModels scriptedModels(Lengths& lengths) {
    const auto encoder = [&lengths](const MLFeatureProvider& input, const auto*, const auto&) {
        const MLMultiArray mel = *input.multiArray("mel");
        EXPECT_EQ(mel.shape(), (MLMultiArray::Shape{1, 128, 4800}));
        const int length = int((*input.multiArray("enc_len"))[0]);
        lengths.encoder.push_back(length);
        const MLMultiArray states({1, 1280, 600}, platform::MLMultiArrayDataType::float16);
        for (int frame = 0; frame < length; ++frame) {
            double loudness = 0;
            for (int i = 0; i < 8; ++i) loudness += mel[{0, 5, frame * 8 + i}];
            states.set({0, 0, frame}, loudness > 0 ? 1 : 2);
            states.set({0, 1279, frame}, frame % 7);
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
        for (int frame = 0; frame < length; ++frame)
            if (states[{0, 0, frame}] == 1) tokens.set({0, 2 * frame + 1}, 0);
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

} // namespace

TEST(TranscribeLite, TranscribesLongRecordingsWithoutSeams) {
    Lengths lengths;
    NemotronTranscribeLiteManager transcriber(scriptedModels(lengths));
    EXPECT_THROW(transcriber.transcribe(std::vector<float>(319)), ASRError);
    EXPECT_EQ(transcriber.transcribe(std::vector<float>(320)).durationSeconds, 0.02);
    EXPECT_THAT(lengths.encoder, ElementsAre(1));
    EXPECT_THAT(lengths.ctcHead, ElementsAre(1));

    lengths = {};
    transcriber.transcribe(std::vector<float>(640160));
    EXPECT_THAT(lengths.encoder, ElementsAre(501, 51)) << "a frame more than one window takes";
    EXPECT_THAT(lengths.ctcHead, ElementsAre(501, 51));

    // Short tones, the second one across the seam of two windows.
    std::vector<float> sound(640160 + 160000);
    const double tones[]{10.4, 39.92, 44};
    for (const double start : tones)
        for (int i = 0; i < 2560; ++i)
            sound[std::size_t(start * 16000) + std::size_t(i)] = std::sin(float(i) * 0.1f);
    lengths = {};
    const NemotronTranscribeLiteResult result = transcriber.transcribe(sound);
    EXPECT_THAT(lengths.encoder, ElementsAre(550, 176));
    EXPECT_THAT(lengths.ctcHead, ElementsAre(550, 176));
    ASSERT_GE(result.words.size(), 6u);
    for (const auto& word : result.words) {
        EXPECT_EQ(word.text, "loud");
        EXPECT_TRUE(std::ranges::any_of(tones, [&](double start) {
            return word.start > start - 0.08 && word.start < start + 0.28;
        })) << word.start;
    }
    EXPECT_EQ(result.turns().size(), 1u);
    EXPECT_GT(result.rtfx(), 0);
}

TEST(TranscribeLite, JoinsPiecesIntoWords) {
    Lengths lengths;
    NemotronTranscribeLiteModels models = scriptedModels(lengths);
    models.vocabulary = {"▁hel", "lo", "▁", "<unk>", "▁world"};
    models.ctcHead = platform::MLModel({}, [](const MLFeatureProvider&, const auto*, const auto&) {
        constexpr int blank = config::blankId;
        return scripted::features(
            {{"token_id", MLMultiArray::ofInts({1, 12}, {0, 0, blank, 1, 3, 1, 2, 1, 4, -1, 5, 2})}});
    });
    const auto words = NemotronTranscribeLiteManager(models).transcribe(std::vector<float>(6 * 1280)).words;
    ASSERT_EQ(words.size(), 3u);
    EXPECT_EQ(words[0], (NemotronTranscribeLiteWord{"hellolo", 0}));
    EXPECT_EQ(words[1], (NemotronTranscribeLiteWord{"lo", 6 * 0.04}));
    EXPECT_EQ(words[2], (NemotronTranscribeLiteWord{"world", 8 * 0.04}));
}

TEST(TranscribeLite, AssignsSpeakersToWords) {
    // Slot 3 speaks from 0 to 4 s, and slot 5 from 4.8 to 8 s. Slot 1 is the loudest, but speaks too briefly.
    const auto heard = [](int briefFrames) {
        std::vector<float> probabilities(800 * 8);
        for (int frame = 0; frame < 800; ++frame) {
            if (frame < 400) probabilities[std::size_t(frame * 8 + 3)] = 0.8f;
            if (frame >= 480) probabilities[std::size_t(frame * 8 + 5)] = 0.8f;
            if (frame < briefFrames * 8) probabilities[std::size_t(frame * 8 + 1)] = 1;
        }
        const std::vector<NemotronTranscribeLiteWord> words{{"a", 0}, {"b", 4.2}, {"c", 4.6}, {"d", 20}};
        return NemotronTranscribeLiteSpeakers::speakers(words, probabilities, 800, 200, 8);
    };
    EXPECT_THAT(heard(24), ElementsAre(3, 3, 5, 5));
    EXPECT_THAT(heard(25), ElementsAre(1, 3, 5, 5));
    const std::vector<NemotronTranscribeLiteWord> words{{"a", 1}};
    EXPECT_THAT(NemotronTranscribeLiteSpeakers::speakers(words, {}, 0, 20, 8), ElementsAre(0));
}

TEST(TranscribeLite, TranscribesAndDiarizesInParallel) {
    Lengths lengths;
    std::vector<float> sound(10 * 16000);
    for (const std::size_t start : {16000u, 128000u})
        for (std::size_t i = 0; i < 2560; ++i) sound[start + i] = std::sin(float(i) * 0.1f);
    const auto models = scriptedModels(lengths);
    NemotronTranscribeLiteManager transcriber(models, [&](std::span<const float> audio, auto) {
        Nemotron3ChunkResult heard;
        heard.frameCount = std::int64_t(audio.size() / 160);
        heard.probabilities.resize(std::size_t(heard.frameCount) * 8);
        for (std::size_t frame = 0; frame < 1000; ++frame)
            heard.probabilities[frame * 8 + (frame < 500 ? 4 : 2)] = 1;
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
    const NemotronTranscribeLiteResult result{
        {{"a", 0, 0}, {"b", 1, 0}, {"c", 2, 1}, {"d", 3, 0}, {"e", 4}}, 5, {}};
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
    for (const char* name : {"lite_encoder_w48", "lite_ctc_head_w48"})
        files::copy(test::resources() / "speech-mini/MelSpectrogram.mlmodelc",
                    folder / "coreml" / (std::string(name) + ".mlmodelc"));
    files::write(folder / "assets/vocab.json", "{}");
    EXPECT_THAT(failure(), HasSubstr("Failed to parse vocab.json (expected a JSON array)"));
    files::write(folder / "assets/vocab.json", R"(["a"])");
    files::write(folder / "assets/mel_window.bin", std::string(1602, '\0'));
    files::write(folder / "assets/mel_filterbank.bin", std::string(32896 * 4, '\0'));
    EXPECT_THAT(failure(), HasSubstr("mel_window.bin is not a float32 table"));
    files::write(folder / "assets/mel_window.bin", std::string(1604, '\0'));
    EXPECT_THAT(failure(), HasSubstr("Unexpected mel table sizes: window 401, filterbank 32896"));
    files::write(folder / "assets/mel_window.bin", std::string(1600, '\0'));
    EXPECT_THAT(failure(), HasSubstr("Unexpected vocabulary size 1, expected 23862"));
    std::string vocabulary = "[\"a\"";
    for (int i = 1; i < config::blankId; ++i) vocabulary += ",\"b\"";
    files::write(folder / "assets/vocab.json", vocabulary + "]");
    EXPECT_EQ(NemotronTranscribeLiteModels::load(folder.path()).vocabulary.size(), 23862u);
}
