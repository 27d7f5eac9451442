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

constexpr std::int64_t frames = 589;
constexpr double frameStep = 0.016875;

/// In the sound of these tests, a sample of c / 10 stands for class c of the segmentation: 0.1 and 0.2 are
/// single voices, 0.4 is both.
std::int64_t classAt(const float* sound, std::int64_t frame) {
    return std::lround(sound[frame * 160'000 / frames] * 10);
}

DiarizerModels soundIsClass(const std::string& embeddingName = "embedding",
                            const MLMultiArray::Shape& describedOutput = {1, frames, 7}) {
    return {
        makeModel({{"audio", {{1, 1, 160'000}}}}, {{"segments", {describedOutput}}},
                  [](const platform::MLFeatureProvider& input) {
                      const MLMultiArray sound = *input.multiArray("audio"), scores = zeros({1, frames, 7});
                      for (std::int64_t i = 0; i < frames; ++i)
                          scores.set({0, i, classAt(sound.data<float>(), i)}, 1);
                      return Outputs{{"segments", scores}};
                  }),
        // The embedding counts how often each class was listened to.
        makeModel({{"waveform", {{3, 160'000}}}, {"mask", {{3, frames}}}}, {{embeddingName, {{3, 256}}}},
                  [=](const platform::MLFeatureProvider& input) {
                      const MLMultiArray sound = *input.multiArray("waveform"),
                                         mask = *input.multiArray("mask"), embedding = zeros({3, 256});
                      for (std::int64_t i = 0; i < frames; ++i)
                          embedding.data<float>()[classAt(sound.data<float>(), i)] += mask.data<float>()[i];
                      return Outputs{{embeddingName, embedding}};
                  })};
}

void addVoice(std::vector<float>& sound, double start, double end, float value) {
    std::fill(sound.begin() + std::int64_t(start * 16000), sound.begin() + std::int64_t(end * 16000), value);
}

std::vector<std::string> text(const std::vector<TimedSpeakerSegment>& turns) {
    std::vector<std::string> lines;
    for (const auto& turn : turns) {
        std::ostringstream line;
        line.precision(3);
        line << turn.speakerId << " " << turn.startTimeSeconds << " " << turn.endTimeSeconds;
        lines.push_back(line.str());
    }
    return lines;
}

} // namespace

TEST(DiarizerManager, RecognisesVoicesAcrossChunksAndCalls) {
    DiarizerManager diarizer({.debugMode = true, .exposeChunkEmbeddings = true});
    EXPECT_THROW(diarizer.performCompleteDiarization({}), DiarizerError);
    diarizer.initialize(soundIsClass());
    std::vector<float> sound(25 * 16000);
    addVoice(sound, 0, 5, 0.1f);
    addVoice(sound, 4, 5, 0.4f); // both at once: part of both turns, but of no embedding
    addVoice(sound, 5, 8, 0.2f);
    addVoice(sound, 12, 14, 0.2f);
    addVoice(sound, 21, 21.5, 0.1f);     // too short for a turn
    sound[530 * 160'000 / frames] = NAN; // a driver's glitch
    std::vector<double> progress;
    const auto result = diarizer.performCompleteDiarization(
        sound, 16000, 100, [&](double fraction) { progress.push_back(fraction); });
    EXPECT_THAT(text(result.segments), ElementsAre("1 100 105", "2 104 108", "2 112 114"));
    EXPECT_THAT(progress, ElementsAre(0.4, 0.8, 1, 1));
    EXPECT_EQ(result.speakerDatabase->size(), 2u);
    EXPECT_EQ(result.speakerDatabase->at("1")[1], 1); // only its own class was listened to
    ASSERT_EQ(result.chunkEmbeddings->size(), 4u);
    EXPECT_THAT(result.chunkEmbeddings->at(1).startTimeSeconds, DoubleNear(104, 2 * frameStep));

    const auto next = diarizer.performCompleteDiarization(std::span(sound).subspan(5 * 16000, 3 * 16000));
    EXPECT_THAT(text(next.segments), ElementsAre("2 0 2.99"));
    progress.clear();
    const auto nothing = diarizer.performCompleteDiarization(
        {}, 16000, 0, [&](double fraction) { progress.push_back(fraction); });
    EXPECT_THAT(nothing.segments, IsEmpty());
    EXPECT_THAT(progress, ElementsAre(1));
}

TEST(DiarizerManager, EmbedsAClipOfAnyLength) {
    DiarizerManager diarizer;
    for (const auto& describedOutput : {MLMultiArray::Shape{1, frames, 7}, MLMultiArray::Shape{}}) {
        diarizer.initialize(soundIsClass("embedding", describedOutput));
        for (const std::size_t length : {40'000, 160'000, 500'000}) {
            const auto embedding = diarizer.extractSpeakerEmbedding(std::vector<float>(length, 0.3f));
            ASSERT_EQ(embedding.size(), 256u);
            EXPECT_EQ(embedding[3], frames) << length;
        }
    }
    // A network without an answer must not look like silence.
    diarizer.initialize(soundIsClass("something"));
    const std::vector<float> speech(160'000, 0.1f);
    EXPECT_THROW(diarizer.extractSpeakerEmbedding(speech), DiarizerError);
    EXPECT_THROW(diarizer.performCompleteDiarization(speech), DiarizerError);
}

TEST(DiarizerModels, AreFoundInOrNextToTheGivenFolder) {
    const platform::TemporaryFolder root;
    platform::files::createFolder(root / "speaker-diarization");
    for (const char* name : {"pyannote_segmentation.mlmodelc", "wespeaker_v2.mlmodelc"})
        platform::files::copy(test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc",
                              root / "speaker-diarization" / name);
    ModelHub::setOfflineMode(true);
    for (const char* folder : {"speaker-diarization", "speaker-diarization/", "elsewhere"})
        EXPECT_NO_THROW(DiarizerModels::load(root / folder));
    EXPECT_THROW(DiarizerModels::load(root / "elsewhere/speaker-diarization"), DownloadError);
    ModelHub::setOfflineMode(false);
}

TEST(DiarizerManager, RejectsInvalidChunkLengths) {
    for (const DiarizerConfig& config :
         {DiarizerConfig{.chunkDuration = 11}, DiarizerConfig{.chunkDuration = 0.4f},
          DiarizerConfig{.chunkDuration = NAN}, DiarizerConfig{.chunkDuration = 5, .chunkOverlap = 5},
          DiarizerConfig{.chunkDuration = 1}, DiarizerConfig{.minSpeechDuration = 10}})
        EXPECT_THROW(DiarizerManager{config}, DiarizerError);
    EXPECT_NO_THROW(DiarizerManager({.minSpeechDuration = 0.99f, .chunkDuration = 1}));
}

TEST(SegmentationProcessor, ReadsPowersetClasses) {
    const auto model = [](const char* name, MLMultiArray::Shape shape) {
        return makeModel({{"audio", {{1, 1, 10}}}}, {{name, {shape}}}, [=](const auto& input) {
            EXPECT_THAT(input.multiArray("audio")->toFloats(), ElementsAre(1, 2, 3, 0, 0, 0, 0, 0, 0, 0));
            const MLMultiArray scores = zeros(shape);
            if (shape == MLMultiArray::Shape{1, 4, 7}) {
                scores.set({0, 1, 5}, 1);
                scores.set({0, 2, 2}, 1); // the first of two equal scores wins
                scores.set({0, 2, 4}, 1);
                scores.set({0, 3, 6}, 1);
            }
            return Outputs{{name, scores}};
        });
    };
    const std::vector<float> sound{1, 2, 3};
    const auto result = SegmentationProcessor::getSegments(sound, model("segments", {1, 4, 7}), 10);
    EXPECT_EQ(result.segments, (platform::Matrix<float>{{0, 0, 0}, {1, 0, 1}, {0, 1, 0}, {0, 1, 1}}));
    EXPECT_TRUE(SegmentationProcessor::getSegments(sound, model("segments", {1, 0, 7}), 10).segments.empty());
    for (const auto& unfit :
         {model("other", {1, 4, 7}), model("segments", {1, 4, 8}), model("segments", {4, 7})})
        EXPECT_THROW(SegmentationProcessor::getSegments(sound, unfit, 10), DiarizerError);
}

TEST(CampPlusEmbedder, SubtractsTheMeanFromTheFeatures) {
    const auto front = [](MLMultiArray features) {
        return makeModel({{"waveform", {{1, 2}}}}, {{"features", {}}}, [=](const auto& input) {
            EXPECT_THAT(input.multiArray("waveform")->toFloats(), ElementsAre(16384, -32768));
            return Outputs{{"features", features.copy()}};
        });
    };
    const auto network = [](const char* name) {
        return makeModel({{"feats", {{1, 2, 2}}}}, {{name, {}}}, [=](const auto& input) {
            return Outputs{{name, *input.multiArray("feats")}};
        });
    };
    const std::vector<float> sound{0.5f, -1};
    const auto features = MLMultiArray::ofFloats({1, 2, 2}, {1, 10, 7, 18});
    const auto embedding = CampPlusEmbedder({front(features), network("embedding")}).embed(sound);
    EXPECT_THAT(embedding,
                testing::Pointwise(testing::FloatEq(), {-3 / std::sqrt(50.0f), -4 / std::sqrt(50.0f),
                                                        3 / std::sqrt(50.0f), 4 / std::sqrt(50.0f)}));
    EXPECT_FLOAT_EQ(CampPlusEmbedder::cosine(embedding, embedding), 1);
    EXPECT_EQ(CampPlusEmbedder::cosine({}, embedding), 0);
    EXPECT_THROW(CampPlusEmbedder({front(features), network("other")}).embed(sound), ASRError);
    EXPECT_THROW(CampPlusEmbedder({front(zeros({2, 2})), network("embedding")}).embed(sound), ASRError);
    const auto broken = MLMultiArray::ofFloats({1, 2, 2}, {1, NAN, 7, 18});
    EXPECT_THROW(CampPlusEmbedder({front(broken), network("embedding")}).embed(sound), ASRError);
}

TEST(CampPlusModels, ExistOnlyWhenComplete) {
    const platform::TemporaryFolder folder;
    EXPECT_THROW(CampPlusModels::load(folder.path()), ASRError);
    for (const char* name : {"CamPlusPreprocessor_v2.mlmodelc", "CamPlusPlus_v2.mlmodelc"}) {
        EXPECT_FALSE(CampPlusModels::modelsExist(folder.path()));
        platform::files::copy(test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc",
                              folder / name);
    }
    EXPECT_TRUE(CampPlusModels::modelsExist(folder.path()));
    EXPECT_NO_THROW(CampPlusModels::load(folder.path()));
    platform::files::write(folder / "CamPlusPlus_v2.mlmodelc/weights.bin.partial", "half");
    EXPECT_FALSE(CampPlusModels::modelsExist(folder.path()));
}

namespace {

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
    const auto firstRow = [](const MLMultiArray& rows, MLMultiArray::Shape shape) {
        std::vector<float> values = rows.toFloats();
        values.resize(values.size() / 3);
        return MLMultiArray::ofFloats(std::move(shape), values);
    };
    return {platform::MLModel(folder / "Segmentation.mlmodelc"),
            makeModel({{"waveform", {{3, 160'000}}}, {"mask", {{3, frames}}}}, {{"embedding", {{1, 256}}}},
                      [=](const platform::MLFeatureProvider& input) {
                          const auto features = fbank.prediction(platform::MLDictionaryFeatureProvider(
                              {{"audio", firstRow(*input.multiArray("waveform"), {1, 1, 160'000})}}));
                          const auto output = embedding.prediction(platform::MLDictionaryFeatureProvider(
                              {{"fbank_features", *features->multiArray("fbank_features")},
                               {"weights", firstRow(*input.multiArray("mask"), {1, frames})}}));
                          return Outputs{{"embedding", *output->multiArray("embedding")}};
                      })};
}

} // namespace

/// This diarizer doesn't know the whole recording in advance, so it confuses more than the offline pipeline.
/// In the fifth meeting, the segmentation takes the end of one voice and a long turn of another for a single
/// speaker, who then sounds like the first one with the usual threshold of 0.7, but not with 0.65.
TEST(SlowMeetings, AreDiarizedChunkByChunk) {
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
        const double error = DiarizationDER::compute(reference, found, 0.01, 0.25).der;
        EXPECT_LT(error, 0.3);
        errors += error;
    }
    EXPECT_LT(errors / 6, 0.12);
}
