#include "Platform/Audio/SampleReader.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/DiarizationDER.h"
#include "VantorAudio/Diarization/Online/DiarizerManager.h"
#include "VantorAudio/Diarization/Online/SegmentationProcessor.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Speakers/CampPlusEmbedder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cmath>
#include <set>
#include <sstream>

using namespace vantor;
using namespace diarizationModels;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr std::int64_t windowLength = 160'000, frames = 589; ///< samples and frames in ten seconds

/// Stands in for models that are loaded, but never run.
const platform::Path anyModel = test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc";

/// The segmentation network's numbers for who speaks. In these tests, they are the values of the samples.
constexpr int firstVoice = 1, secondVoice = 2, thirdVoice = 3, firstAndSecondVoice = 4; // 0 is nobody

int speakerIn(const MLMultiArray& sound, std::int64_t frame) {
    return int(sound.data<float>()[frame * windowLength / frames]);
}

/// Returns networks that read such sound.
DiarizerModels scriptedModels(const std::string& embeddingName = "embedding",
                              const MLMultiArray::Shape& describedOutput = {1, frames, 7}) {
    return {makeModel({{"audio", {{1, 1, windowLength}}}}, {{"segments", {describedOutput}}},
                      [](const platform::MLFeatureProvider& input) {
                          const MLMultiArray scores = zeros({1, frames, 7});
                          for (std::int64_t i = 0; i < frames; ++i)
                              scores.set({0, i, speakerIn(*input.multiArray("audio"), i)}, 1);
                          return Outputs{{"segments", scores}};
                      }),
            // The mask tells which frames to listen to. The embedding counts whom the network heard in them.
            // Each array has three rows, of which only the first is used.
            makeModel({{"waveform", {{3, windowLength}}}, {"mask", {{3, frames}}}},
                      {{embeddingName, {{3, 256}}}}, [=](const platform::MLFeatureProvider& input) {
                          const MLMultiArray mask = *input.multiArray("mask"), embedding = zeros({3, 256});
                          for (std::int64_t i = 0; i < frames; ++i)
                              embedding.data<float>()[speakerIn(*input.multiArray("waveform"), i)] +=
                                  mask.data<float>()[i];
                          return Outputs{{embeddingName, embedding}};
                      })};
}

/// Returns 25 seconds of sound. The diarizer processes them in chunks of up to ten.
std::vector<float> conversation() {
    std::vector<float> sound(25 * 16000);
    const auto speak = [&](double start, double end, int who) {
        std::fill(sound.begin() + std::int64_t(start * 16000), sound.begin() + std::int64_t(end * 16000),
                  who);
    };
    speak(0, 4, firstVoice);
    speak(4, 5, firstAndSecondVoice);
    speak(5, 8, secondVoice);
    speak(12, 14, secondVoice);
    speak(21, 21.5, firstVoice); // too short for a turn
    sound[10 * 16000] = NAN;     // a driver's glitch
    return sound;
}

/// Returns lines like "1: 0-2.99": the speaker, and when they talk.
std::vector<std::string> text(const std::vector<TimedSpeakerSegment>& turns) {
    std::vector<std::string> lines;
    for (const auto& turn : turns)
        lines.push_back(
            fmt::format("{}: {:.3g}-{:.3g}", turn.speakerId, turn.startTimeSeconds, turn.endTimeSeconds));
    return lines;
}

TEST(DiarizerManager, RecognisesVoicesAcrossChunksAndCalls) {
    DiarizerManager diarizer;
    diarizer.initialize(scriptedModels());
    const std::vector<float> sound = conversation();
    const auto result = diarizer.performCompleteDiarization(sound, 16000, /*atTime=*/100);
    EXPECT_THAT(text(result.segments), ElementsAre("1: 100-105", "2: 104-108", "2: 112-114"));
    const auto again = diarizer.performCompleteDiarization(std::span(sound).subspan(5 * 16000, 3 * 16000));
    EXPECT_THAT(text(again.segments), ElementsAre("2: 0-2.99")) << "three seconds, in whole frames";
}

TEST(DiarizerManager, EmbedsVoicesWhileNobodyElseSpeaks) {
    DiarizerManager diarizer({.debugMode = true, .exposeChunkEmbeddings = true});
    diarizer.initialize(scriptedModels());
    const auto result = diarizer.performCompleteDiarization(conversation(), 16000, /*atTime=*/100);
    EXPECT_EQ(result.speakerDatabase->size(), 2u);
    EXPECT_EQ(result.speakerDatabase->at("1")[firstVoice], 1)
        << "the vector has unit length, so the rest is 0";
    ASSERT_EQ(result.chunkEmbeddings->size(), 4u) << "two in the first chunk, then one in each";
    const auto& secondSpeaker = result.chunkEmbeddings->at(1);
    EXPECT_THAT(secondSpeaker.startTimeSeconds, DoubleNear(104, 0.03)) << "within two frames";
}

TEST(DiarizerManager, NeedsModels) {
    EXPECT_THROW(DiarizerManager().performCompleteDiarization({}), DiarizerError);
}

TEST(DiarizerManager, ReportsProgressAfterEachChunkAndAtTheEnd) {
    DiarizerManager diarizer;
    diarizer.initialize(scriptedModels());
    std::vector<double> progress;
    const auto process = [&](const std::vector<float>& sound) {
        progress.clear();
        return diarizer.performCompleteDiarization(sound, 16000, /*atTime=*/0,
                                                   [&](double fraction) { progress.push_back(fraction); });
    };
    process(conversation());
    EXPECT_THAT(progress, ElementsAre(10 / 25.0, 20 / 25.0, 1, 1))
        << "10, 20 and 25 of 25 seconds, and the end";
    EXPECT_THAT(process({}).segments, IsEmpty());
    EXPECT_THAT(progress, ElementsAre(1));
}

TEST(DiarizerManager, EmbedsAClipOfAnyLength) {
    DiarizerManager diarizer;
    // Some networks don't declare the shape of their output.
    for (const auto& describedOutput : {MLMultiArray::Shape{1, frames, 7}, MLMultiArray::Shape{}}) {
        diarizer.initialize(scriptedModels("embedding", describedOutput));
        for (const std::size_t length : {40'000, 160'000, 500'000}) {
            const auto embedding = diarizer.extractSpeakerEmbedding(std::vector<float>(length, thirdVoice));
            ASSERT_EQ(embedding.size(), 256u);
            EXPECT_EQ(embedding[thirdVoice], frames)
                << "the third voice is in every frame; length " << length;
        }
    }
}

TEST(DiarizerManager, DoesNotTakeAMissingEmbeddingForSilence) {
    DiarizerManager diarizer;
    diarizer.initialize(scriptedModels(/*embeddingName=*/"something"));
    const std::vector<float> speech(windowLength, firstVoice);
    EXPECT_THROW(diarizer.extractSpeakerEmbedding(speech), DiarizerError);
    EXPECT_THROW(diarizer.performCompleteDiarization(speech), DiarizerError);
}

TEST(DiarizerModels, AreFoundInOrNextToTheGivenFolder) {
    const platform::TemporaryFolder root;
    platform::files::createFolder(root / "speaker-diarization");
    for (const char* name : {"pyannote_segmentation.mlmodelc", "wespeaker_v2.mlmodelc"})
        platform::files::copy(anyModel, root / "speaker-diarization" / name);
    ModelHub::setOfflineMode(true);
    for (const char* folder : {"speaker-diarization", "speaker-diarization/", "elsewhere"})
        EXPECT_NO_THROW(DiarizerModels::load(root / folder));
    EXPECT_THROW(DiarizerModels::load(root / "elsewhere/speaker-diarization"), DownloadError);
    ModelHub::setOfflineMode(false);
}

TEST(DiarizerManager, RejectsInvalidChunkLengths) {
    const std::pair<DiarizerConfig, const char*> cases[] = {
        {{.chunkDuration = 11}, "the networks take ten seconds at most"},
        {{.chunkDuration = 0.4f}, "it is rounded to 0"},
        {{.chunkDuration = NAN}, "it isn't a number"},
        {{.chunkDuration = 5, .chunkOverlap = 5}, "the next chunk would be the same"},
        // The frames of a chunk last a little less than the chunk.
        {{.minSpeechDuration = 1, .chunkDuration = 1}, "the shortest turn doesn't fit"},
        {{.minSpeechDuration = 10, .chunkDuration = 10}, "the shortest turn doesn't fit"},
    };
    for (const auto& [config, why] : cases) EXPECT_THROW(DiarizerManager{config}, DiarizerError) << why;
    EXPECT_NO_THROW(DiarizerManager({.minSpeechDuration = 0.99f, .chunkDuration = 1}));
}

/// Returns who speaks according to a network that gives these scores. The result has a row per frame, with a
/// 1 or 0 for each speaker.
platform::Matrix<float> activity(const MLMultiArray& scores, const char* outputName = "segments") {
    const auto network = makeModel({}, {}, [=](const platform::MLFeatureProvider& input) {
        EXPECT_THAT(input.multiArray("audio")->toFloats(), ElementsAre(1, 2, 3, 0, 0, 0, 0, 0, 0, 0));
        return Outputs{{outputName, scores}};
    });
    const std::vector<float> sound{1, 2, 3}; // is padded with silence
    return SegmentationProcessor::getSegments(sound, network, /*chunkSize=*/10).segments;
}

TEST(SegmentationProcessor, TheBestClassTellsWhoSpeaks) {
    // The classes are nobody, speaker 1, 2, 3, 1 + 2, 1 + 3, and 2 + 3. The first of equal scores wins.
    const auto scores = MLMultiArray::ofFloats({1, 4, 7}, {0, 0, 0, 0, 0, 0, 0,   // nobody
                                                           0, 0, 0, 0, 0, 1, 0,   // 1 + 3
                                                           0, 0, 1, 0, 1, 0, 0,   // 2
                                                           0, 0, 0, 0, 0, 0, 1}); // 2 + 3
    EXPECT_EQ(activity(scores), (platform::Matrix<float>{{0, 0, 0}, {1, 0, 1}, {0, 1, 0}, {0, 1, 1}}));
    EXPECT_TRUE(activity(zeros({1, /*frames=*/0, 7})).empty());
}

TEST(SegmentationProcessor, RejectsOutputOfAnotherForm) {
    EXPECT_THROW(activity(zeros({1, 4, 7}), "other"), DiarizerError);
    EXPECT_THROW(activity(zeros({1, 4, /*classes=*/8})), DiarizerError);
    EXPECT_THROW(activity(zeros({4, 7})), DiarizerError) << "one dimension is missing";
}

/// Embeds a sound with these features. The network returns the features that it gets.
std::vector<float> embed(const MLMultiArray& features, const char* outputName = "embedding") {
    const auto preprocessor = makeModel({}, {}, [=](const platform::MLFeatureProvider& input) {
        EXPECT_THAT(input.multiArray("waveform")->toFloats(), ElementsAre(0.5f * 32768, -32768))
            << "samples must have the range of 16-bit numbers";
        return Outputs{{"features", features.copy()}};
    });
    const auto network = makeModel({}, {}, [=](const platform::MLFeatureProvider& input) {
        return Outputs{{outputName, *input.multiArray("feats")}};
    });
    return CampPlusEmbedder({preprocessor, network}).embed(std::vector<float>{0.5f, -1});
}

TEST(CampPlusEmbedder, SubtractsTheMeanFromTheFeatures) {
    // Two frames, (1, 10) and (3, 24), have the mean (2, 17). This leaves (-1, -7) and (1, 7), which are then
    // scaled to a total length of 1.
    const auto embedding = embed(MLMultiArray::ofFloats({1, 2, 2}, {1, 10, 3, 24}));
    EXPECT_THAT(embedding, testing::Pointwise(testing::FloatEq(), {-0.1f, -0.7f, 0.1f, 0.7f}));
    EXPECT_FLOAT_EQ(CampPlusEmbedder::cosine(embedding, embedding), 1);
    EXPECT_EQ(CampPlusEmbedder::cosine({}, embedding), 0);
}

TEST(CampPlusEmbedder, RejectsUnusableOutput) {
    EXPECT_THROW(embed(zeros({1, 2, 2}), "other"), ASRError);
    EXPECT_THROW(embed(zeros({2, 2})), ASRError) << "one dimension is missing";
    EXPECT_THROW(embed(MLMultiArray::ofFloats({1, 2, 2}, {1, NAN, 7, 18})), ASRError);
}

TEST(CampPlusModels, ExistOnlyWhenComplete) {
    const platform::TemporaryFolder folder;
    EXPECT_THROW(CampPlusModels::load(folder.path()), ASRError);
    for (const char* name : {"CamPlusPreprocessor_v2.mlmodelc", "CamPlusPlus_v2.mlmodelc"}) {
        EXPECT_FALSE(CampPlusModels::modelsExist(folder.path()));
        platform::files::copy(anyModel, folder / name);
    }
    EXPECT_TRUE(CampPlusModels::modelsExist(folder.path()));
    EXPECT_NO_THROW(CampPlusModels::load(folder.path()));
    platform::files::write(folder / "CamPlusPlus_v2.mlmodelc/weights.bin.partial", "half");
    EXPECT_FALSE(CampPlusModels::modelsExist(folder.path()));
}

const platform::Path voices = test::resources() / "voices-mini";

std::vector<DERSpeakerSegment> readTurns(const platform::Path& file) {
    std::istringstream lines(platform::files::read(file));
    std::vector<DERSpeakerSegment> turns;
    for (DERSpeakerSegment turn; lines >> turn.start >> turn.end >> turn.speaker;) turns.push_back(turn);
    return turns;
}

/// The offline pipeline's networks, in the form that the online diarizer expects.
DiarizerModels realModels() {
    const platform::Path folder = voices / "speaker-diarization";
    const platform::MLModel fbank(folder / "FBank.mlmodelc"), embedding(folder / "Embedding.mlmodelc");
    // The diarizer passes three rows, but uses only the first.
    const auto firstRow = [](const MLMultiArray& rows, MLMultiArray::Shape shape) {
        std::vector<float> values = rows.toFloats();
        values.resize(values.size() / 3);
        return MLMultiArray::ofFloats(std::move(shape), values);
    };
    return {platform::MLModel(folder / "Segmentation.mlmodelc"),
            makeModel({{"waveform", {{3, windowLength}}}, {"mask", {{3, frames}}}},
                      {{"embedding", {{1, 256}}}}, [=](const platform::MLFeatureProvider& input) {
                          const auto features = fbank.prediction(platform::MLDictionaryFeatureProvider(
                              {{"audio", firstRow(*input.multiArray("waveform"), {1, 1, windowLength})}}));
                          const auto output = embedding.prediction(platform::MLDictionaryFeatureProvider(
                              {{"fbank_features", *features->multiArray("fbank_features")},
                               {"weights", firstRow(*input.multiArray("mask"), {1, frames})}}));
                          return Outputs{{"embedding", *output->multiArray("embedding")}};
                      })};
}

/// This diarizer decides after each chunk, without knowing what follows. So it confuses speakers more often
/// than the offline pipeline. In the fifth meeting, this happens to a whole long turn.
TEST(SlowDiarizationTests, FindsTheSpeakersOfMeetingsChunkByChunk) {
    const DiarizerModels models = realModels();
    const auto speakers = [](const std::vector<DERSpeakerSegment>& turns) {
        std::set<std::string> names;
        for (const auto& turn : turns) names.insert(turn.speaker);
        return names.size();
    };
    double errors = 0;
    for (int meeting = 1; meeting <= 6; ++meeting) {
        SCOPED_TRACE(meeting);
        const std::string name = "meeting" + std::to_string(meeting);
        const auto sound = platform::SampleReader(voices / "meetings" / (name + ".flac"), 16000).readAll();
        const auto reference = readTurns(voices / "meetings" / (name + "-reference.txt"));
        DiarizerManager diarizer;
        diarizer.initialize(models);
        std::vector<DERSpeakerSegment> found;
        for (const auto& turn : diarizer.performCompleteDiarization(sound).segments)
            found.push_back({turn.speakerId, turn.startTimeSeconds, turn.endTimeSeconds});
        EXPECT_EQ(speakers(found), speakers(reference));
        const double error =
            DiarizationDER::compute(reference, found, /*frameStep=*/0.01, /*collar=*/0.25).der;
        EXPECT_LT(error, 0.3);
        errors += error;
    }
    EXPECT_LT(errors / 6, 0.12);
}

} // namespace
