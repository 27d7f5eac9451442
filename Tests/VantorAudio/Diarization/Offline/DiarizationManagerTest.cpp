#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/Offline/ConstrainedClusterAssignment.h"
#include "VantorAudio/Diarization/Offline/EmbeddingExport.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <limits>

using namespace vantor;
using namespace diarizationModels;
using testing::ElementsAre;

namespace {

constexpr int rate = 100, samplesPerFrame = 10;
constexpr int windowFrames = rate / samplesPerFrame; ///< in a window of one second

/// Returns the sound of a meeting. `turns` has a digit for each tenth of a second: the speaker's number, or 0
/// for nobody. There are 100 samples per second, which have these numbers as values.
std::vector<float> meeting(const std::string& turns) {
    std::vector<float> samples;
    for (char who : turns) samples.insert(samples.end(), samplesPerFrame, float(who - '0'));
    return samples;
}
const std::string threeTurns = "00111111111111110000222222222222222200001111111111111100";
constexpr std::size_t numberOfS2 = 2; ///< the diarizer calls the speakers "S1" and "S2"

/// An embedding has this value in the element with the speaker's number, and zeros elsewhere.
constexpr float voiceStrength = 30;

/// Networks that read the speakers' numbers from the samples. A window of one second has ten frames.
struct ScriptedNetworks {
    OfflineDiarizerConfig config;
    std::function<void()> beforeSegmentation = [] {};
    std::function<void()> beforeEmbedding = [] {};

    ScriptedNetworks() {
        config.segmentation.windowDurationSeconds = 1;
        config.segmentation.sampleRate = rate;
        config.embedding.minSegmentDurationSeconds = 0.2;
    }

    OfflineDiarizerModels models() {
        auto segmentation = makeModel({}, {}, [this](const platform::MLFeatureProvider& input) -> Outputs {
            beforeSegmentation();
            const auto audio = *input.multiArray("audio");
            const auto output = zeros({audio.shape()[0], windowFrames, /*classes=*/7});
            for (std::int64_t window = 0; window < audio.shape()[0]; ++window)
                for (std::int64_t frame = 0; frame < windowFrames; ++frame) {
                    const auto speaker = std::int64_t(audio[{window, 0, frame * samplesPerFrame}]);
                    output.set({window, frame, speaker}, /*score=*/9);
                }
            return {{"segments", output}};
        });
        auto fbank = makeModel({{"audio", {{1, 1, rate}}}}, {{"fbank_features", {}}},
                               [](const platform::MLFeatureProvider& input) -> Outputs {
                                   return {{"fbank_features", *input.multiArray("audio")}};
                               });
        auto embedding =
            makeModel({{"fbank_features", {}}, {"weights", {{1, windowFrames}}}}, {{"embedding", {}}},
                      [this](const platform::MLFeatureProvider& input) -> Outputs {
                          beforeEmbedding();
                          const auto output = zeros({1, 256});
                          const auto sound = *input.multiArray("fbank_features");
                          const auto weights = *input.multiArray("weights");
                          for (std::int64_t frame = 0; frame < windowFrames; ++frame)
                              if (weights[frame] > 0) {
                                  const auto speaker = std::int64_t(sound[frame * samplesPerFrame]);
                                  output.set(speaker, voiceStrength);
                              }
                          return {{"embedding", output}};
                      });
        return {segmentation, fbank, embedding, projection(), std::vector<double>(128, 1)};
    }

    OfflineDiarizerManager manager() {
        OfflineDiarizerManager manager(config);
        manager.initialize(models());
        return manager;
    }
};

/// Returns lines like "S1 0.2-1.6": the speaker, and when they talk.
std::vector<std::string> turns(const DiarizationResult& result) {
    std::vector<std::string> lines;
    for (const auto& s : result.segments)
        lines.push_back(fmt::format("{} {:.1f}-{:.1f}", s.speakerId, s.startTimeSeconds, s.endTimeSeconds));
    return lines;
}

} // namespace

TEST(OfflineDiarizerManager, TellsSpeakersApart) {
    ScriptedNetworks networks;
    networks.config.exposeChunkEmbeddings = true;
    std::vector<int> progress;
    int announcedWindows = 0;
    const auto result = networks.manager().process(meeting(threeTurns), [&](int window, int windows) {
        progress.push_back(window);
        announcedWindows = windows;
    });
    EXPECT_THAT(turns(result), ElementsAre("S1 0.2-1.6", "S2 2.0-3.6", "S1 4.0-5.4"));
    constexpr int windows = 28; // 5.6 seconds, with a window every 0.2 s
    EXPECT_EQ(announcedWindows, windows);
    EXPECT_EQ(std::ssize(progress), windows);
    EXPECT_EQ(progress.back(), windows);
    EXPECT_EQ(result.speakerDatabase->size(), 2u);
    // The speaker's embedding is a weighted mean, to which the other voice may contribute a little.
    EXPECT_GT(result.speakerDatabase->at("S2")[numberOfS2], voiceStrength * 2 / 3);
    for (const ChunkEmbedding& embedding : *result.chunkEmbeddings)
        EXPECT_EQ(embedding.speakerId, embedding.speakerIndex == 0 ? "S1" : "S2");
    EXPECT_FALSE(result.timings->bottleneckStage().empty());
}

TEST(OfflineDiarizerManager, ProcessesOnlyTheNewPartOfALongerRecording) {
    ScriptedNetworks networks;
    networks.config.segmentation.batchSize = 1;
    networks.config.segmentation.stepRatio = 0.13; // offsets that no float represents exactly
    // Within a batch, embeddings may be reused, so batches have to begin at the same windows every time.
    networks.config.embedding.skipStrategy = 0.0f; // no similarity is needed to reuse them
    networks.config.embedding.batchSize = 3;
    std::atomic<int> predictions = 0;
    networks.beforeSegmentation = [&] { ++predictions; };
    auto manager = networks.manager();
    const auto whole = manager.prepare(meeting(threeTurns));
    constexpr int windows = 44; // 5.6 seconds, with a window every 0.13 s
    PreparedDiarization grown;
    const std::vector<float> samples = meeting(threeTurns);
    for (const std::size_t length :
         {1, 47, 100, 101, 213, 213, 299, 407, 512, 560}) { // 213 twice: nothing is new
        predictions = 0;
        const auto recording = std::make_shared<ArrayAudioSampleSource>(
            std::vector(samples.begin(), samples.begin() + std::ptrdiff_t(length)));
        const PreparedDiarization* const earlier = length == 1 ? nullptr : &grown;
        grown = manager.prepare(recording, /*audioLoadingSeconds=*/0, /*progressCallback=*/{}, earlier);
        EXPECT_LE(predictions, windows / 2) << "at most half of them are new; length " << length;
    }
    EXPECT_EQ(grown.segmentation.numChunks, whole.segmentation.numChunks);
    EXPECT_EQ(grown.segmentation.chunkOffsets, whole.segmentation.chunkOffsets);
    EXPECT_TRUE(grown.segmentation.speakerWeights == whole.segmentation.speakerWeights);
    ASSERT_EQ(grown.embeddingCount(), whole.embeddingCount());
    for (int i = 0; i < whole.embeddingCount(); ++i) {
        const auto &found = grown.timedEmbeddings[i], &expected = whole.timedEmbeddings[i];
        EXPECT_EQ(found.chunkIndex, expected.chunkIndex);
        EXPECT_EQ(found.embedding256, expected.embedding256);
        EXPECT_EQ(found.startTime, expected.startTime);
        EXPECT_TRUE(found.frameWeights.empty()) << "nobody reads them again";
    }
    EXPECT_TRUE(grown.segmentation.logProbs.empty());
    EXPECT_EQ(turns(manager.cluster(grown)), turns(manager.cluster(whole)));
}

TEST(OfflineDiarizerManager, RespectsAGivenSpeakerCount) {
    ScriptedNetworks networks;
    networks.config = networks.config.withSpeakersExactly(1);
    EXPECT_THAT(turns(networks.manager().process(meeting(threeTurns))),
                ElementsAre("S1 0.2-1.6", "S1 2.0-3.6", "S1 4.0-5.4"));
}

TEST(OfflineDiarizerManager, ReportsWhyItFailed) {
    const auto failure = [](ScriptedNetworks& networks, const std::string& digits) -> std::string {
        try {
            networks.manager().process(meeting(digits));
        } catch (const std::exception& error) {
            return error.what();
        }
        return "";
    };
    ScriptedNetworks silent;
    EXPECT_EQ(failure(silent, ""), "No speech detected in audio");
    EXPECT_EQ(failure(silent, "000000000000"), "No speech detected in audio");

    // The networks work at the same time. If one fails, the other stops as well.
    ScriptedNetworks deaf;
    deaf.beforeSegmentation = [] { throw std::runtime_error("deaf"); };
    EXPECT_EQ(failure(deaf, threeTurns), "deaf");
    ScriptedNetworks mute;
    mute.beforeEmbedding = [] { throw std::runtime_error("mute"); };
    EXPECT_EQ(failure(mute, threeTurns), "mute");

    ScriptedNetworks broken;
    broken.config.segmentation.stepRatio = 0;
    EXPECT_EQ(failure(broken, threeTurns),
              "Invalid configuration: segmentation.stepRatio must be within (0, 1], got 0.0");
    EXPECT_THROW(broken.manager().process(platform::Path("/no/such/file")), OfflineDiarizationError)
        << "the settings must be checked before the file is read";
}

TEST(OfflineDiarizerManager, CancellingEndsIt) {
    ScriptedNetworks networks;
    const platform::Cancellation cancellation;
    networks.beforeSegmentation = [&] { cancellation.cancel(); };
    auto manager = networks.manager();
    const platform::CancellationScope scope(cancellation);
    EXPECT_THROW(manager.process(meeting(threeTurns)), platform::CancellationError);
}

TEST(OfflineDiarizerManager, ClustersDespiteInvalidEmbeddings) {
    ScriptedNetworks networks;
    auto manager = networks.manager();
    auto prepared = manager.prepare(meeting(threeTurns));
    const auto before = turns(manager.cluster(prepared));
    for (std::size_t i = 0; i < prepared.timedEmbeddings.size(); i += 5) // a fifth of them
        prepared.timedEmbeddings[i].embedding256[0] = std::numeric_limits<float>::quiet_NaN();
    EXPECT_EQ(turns(manager.cluster(prepared)).size(), before.size());
    for (auto& embedding : prepared.timedEmbeddings) // all of them
        embedding.embedding256[0] = std::numeric_limits<float>::infinity();
    EXPECT_NO_THROW(manager.cluster(prepared));
}

TEST(OfflineDiarizerManager, KeepsTheInitialClustersWithoutProjectedFeatures) {
    ScriptedNetworks networks;
    auto manager = networks.manager();
    auto prepared = manager.prepare(meeting(threeTurns));
    for (auto& embedding : prepared.timedEmbeddings) embedding.rho128.clear(); // the projected features
    const auto result = manager.cluster(prepared);
    EXPECT_THAT(turns(result), ElementsAre("S1 0.2-1.6", "S2 2.0-3.6", "S1 4.0-5.4"));
    EXPECT_FLOAT_EQ(result.speakerDatabase->at("S2")[numberOfS2], voiceStrength);
}

TEST(ConstrainedClusterAssignment, SpeakersOfOneWindowAreDifferentPersons) {
    // How similar each voice is to two known persons.
    const platform::Matrix<double> scores{
        {.9, .8}, {.9, .1}, // in window 0; the second can only be person 0, so the first is person 1
        {.9, .1},           // in window 4
        {.2, .1}, {.1, .1}, {.1, .3}, // in window 2; one of the three must be somebody else
    };
    const std::vector windowOfRow{0, 0, 4, 2, 2, 2};
    EXPECT_THAT(ConstrainedClusterAssignment::assign(scores, windowOfRow),
                ElementsAre(1, 0, 0, 0, ConstrainedClusterAssignment::noSpeaker, 1));
}

TEST(EmbeddingExport, WritesEveryEmbeddingOrLeavesTheFileAlone) {
    const platform::TemporaryFolder folder;
    const platform::Path file = folder / "embeddings.json";
    std::vector<TimedEmbedding> embeddings(2);
    embeddings[1] = {3, 1, 10, 20, {1, 1}, 0.25, 0.5, {0.1f, -1}, {1e-9}};
    exportEmbeddings(embeddings, /*assignments=*/std::vector{5}, file); // the second embedding has none

    const auto json = platform::Json::parse(platform::files::read(file));
    ASSERT_EQ(json.array()->size(), 2u);
    EXPECT_EQ(*json.array()->at(0).find("cluster"), platform::Json(5));
    EXPECT_EQ(
        json.array()->at(1).write(),
        R"({"chunkIndex":3,"speakerIndex":1,"startFrame":10,"endFrame":20,"startTime":0.25,"endTime":0.5,)"
        R"("embedding256":[0.1,-1],"rho128":[1e-09],"cluster":-1})");

    const std::string before = platform::files::read(file);
    embeddings[0].rho128 = {std::numeric_limits<double>::quiet_NaN()};
    EXPECT_THROW(exportEmbeddings(embeddings, {}, file), platform::JsonError);
    EXPECT_EQ(platform::files::read(file), before);
}
