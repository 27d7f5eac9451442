#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/Sortformer/OfflineSortformerDiarizer.h"
#include "VantorAudio/Diarization/Sortformer/SortformerDiarizer.h"
#include "VantorAudio/Diarization/Sortformer/SortformerError.h"
#include "VantorAudio/Diarization/Sortformer/SortformerSpeakerStitcher.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <gmock/gmock.h>

using namespace vantor;
using platform::Json;
using namespace diarizationModels;
using testing::ElementsAre;

namespace {

const platform::Path folder = test::resources() / "sortformer-mini";

/// Returns a diarizer with a trained network. The network has no state, so all diarizers can share it.
std::unique_ptr<SortformerDiarizer> makeDiarizer(const std::function<void()>& beforePrediction = {}) {
    auto diarizer = std::make_unique<SortformerDiarizer>();
    static const platform::MLModel network(folder / "sortformer" /
                                           *ModelNames::Sortformer::bundle(diarizer->config()));
    const platform::MLModel watched(network.modelDescription(),
                                    [=](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                                        if (beforePrediction) beforePrediction();
                                        return network.prediction(input);
                                    });
    diarizer->initialize(SortformerModels(diarizer->config(), watched));
    return diarizer;
}

Json expectedResults() {
    Json expected = Json::parse(platform::files::read(folder / "recordings/expected.json"));
    EXPECT_EQ(expected.object()->size(), 6u);
    return expected;
}

std::vector<float> recording(const std::string& name) {
    return AudioConverter().resampleAudioFile(folder / "recordings" / name);
}

std::span<const float> part(const std::vector<float>& samples, double start, double end) {
    return std::span(samples).subspan(std::size_t(start * 16000), std::size_t((end - start) * 16000));
}

void stream(Diarizer& diarizer, std::span<const float> samples, std::size_t pieceLength) {
    while (!samples.empty()) {
        const auto piece = samples.first(std::min(samples.size(), pieceLength));
        diarizer.process(piece);
        samples = samples.subspan(piece.size());
    }
    diarizer.finalizeSession();
}

using Turn = std::tuple<float, float, std::int64_t>;
std::vector<Turn> turns(const DiarizerTimeline& timeline) {
    std::vector<Turn> turns;
    for (const auto& [slot, speaker] : timeline.speakers())
        for (const DiarizerSegment& segment : speaker->finalizedSegments())
            turns.emplace_back(segment.startTime(), segment.endTime(), slot);
    std::sort(turns.begin(), turns.end());
    return turns;
}

void expectAsTrained(const DiarizerTimeline& timeline, const platform::JsonRecord& expected) {
    const std::vector<float> heard = timeline.finalizedPredictions();
    const Json activityList = expected.required<Json>("activity"),
               turnList = expected.required<Json>("turns");
    const Json::Array& activity = *activityList.array();
    ASSERT_EQ(heard.size(), activity.size() * 4);
    double worst = 0;
    for (std::size_t i = 0; i < heard.size(); ++i)
        worst = std::max(worst, std::abs(heard[i] - *(*activity[i / 4].array())[i % 4].number()));
    EXPECT_LT(worst, 0.0016);

    std::vector<Turn> wanted;
    for (const Json& turn : *turnList.array())
        wanted.emplace_back(*(*turn.array())[0].number(), *(*turn.array())[1].number(),
                            *(*turn.array())[2].wholeNumber());
    std::sort(wanted.begin(), wanted.end());
    const auto found = turns(timeline);
    ASSERT_EQ(found.size(), wanted.size());
    for (std::size_t i = 0; i < found.size(); ++i) {
        EXPECT_NEAR(std::get<0>(found[i]), std::get<0>(wanted[i]), 0.001);
        EXPECT_NEAR(std::get<1>(found[i]), std::get<1>(wanted[i]), 0.001);
        EXPECT_EQ(std::get<2>(found[i]), std::get<2>(wanted[i]));
    }
}

} // namespace

TEST(SlowSortformerDiarizer, TellsSpeakersApartLive) {
    const Json expected = expectedResults();
    const auto diarizer = makeDiarizer();
    std::size_t pieceLength = 777;
    for (const auto& [name, record] : *expected.object()) {
        SCOPED_TRACE(name);
        diarizer->reset();
        stream(*diarizer, recording(name), pieceLength);
        expectAsTrained(*diarizer->timeline(), platform::JsonRecord(record));
        pieceLength *= 5; // in the end, all at once
    }
}

TEST(SlowSortformerDiarizer, TellsSpeakersApartInWholeRecordings) {
    // Found in the cache, without the hub.
    ModelHub::setOfflineMode(true);
    SortformerDiarizer diarizer;
    diarizer.initialize(SortformerModels::loadFromHuggingFace(diarizer.config(), folder));
    ModelHub::setOfflineMode(false);
    const Json expected = expectedResults();
    for (const auto& [name, record] : *expected.object()) {
        SCOPED_TRACE(name);
        expectAsTrained(*diarizer.processComplete(folder / "recordings" / name, {}),
                        platform::JsonRecord(record));
    }
}

TEST(SortformerDiarizer, ContinuesAfterAFailure) {
    const Json expected = expectedResults();
    const std::vector<float> samples = recording("two-short.flac");
    int predictions = 0;
    const auto diarizer = makeDiarizer([&] {
        if (++predictions % 7 == 0)
            throw platform::MLModelError(platform::MLModelError::Reason::unsupported, "");
    });
    const auto retryUntilDone = [](const auto& work) {
        for (;;) try {
                return work();
            } catch (const platform::MLModelError&) {
            }
    };
    for (std::size_t start = 0; start < samples.size(); start += 48000) {
        diarizer->addAudio(std::span(samples).subspan(start, 48000));
        retryUntilDone([&] { return diarizer->process(); });
    }
    EXPECT_TRUE(retryUntilDone([&] { return diarizer->finalizeSession(); }));
    EXPECT_GT(predictions, 63);
    expectAsTrained(*diarizer->timeline(), platform::JsonRecord(*expected.find("two-short.flac")));

    EXPECT_FALSE(diarizer->finalizeSession());
    EXPECT_FALSE(diarizer->process(samples));
    EXPECT_EQ(diarizer->numFramesProcessed(), 376);
}

TEST(SlowSortformerDiarizer, EnrollsSpeakers) {
    const std::vector<float> samples = recording("two-short.flac"); // speakers A, B, A, B
    const auto diarizer = makeDiarizer();
    stream(*diarizer, part(samples, 0, 5), 16000);
    diarizer->reset();
    const auto ben = diarizer->enrollSpeaker(part(samples, 22, 29.4), {}, "Ben", false);
    const auto anna = diarizer->enrollSpeaker(part(samples, 17.1, 21.7), {}, "Anna", false);
    ASSERT_TRUE(ben && anna);
    EXPECT_EQ(ben->index(), 0);
    EXPECT_EQ(anna->index(), 1);

    // None of these leaves a trace.
    const auto before = diarizer->state().fifo;
    EXPECT_FALSE(diarizer->enrollSpeaker(part(samples, 13, 16.4), {}, "Carl", false));
    EXPECT_FALSE(diarizer->enrollSpeaker(part(samples, 13, 13.5), {}, "Carl", true));
    EXPECT_FALSE(diarizer->enrollSpeaker(part(samples, 2, 10), {}, "Carl", true)); // nobody speaks
    EXPECT_EQ(diarizer->state().fifo, before);
    EXPECT_EQ(ben->name(), "Ben");

    const auto order = [&] {
        std::vector<std::int64_t> slots;
        for (const auto& [start, end, slot] : turns(*diarizer->timeline()))
            if (end - start > 0.5f) slots.push_back(slot);
        slots.erase(std::unique(slots.begin(), slots.end()), slots.end());
        return slots;
    };
    diarizer->processComplete(samples, {}, {});
    EXPECT_THAT(order(), ElementsAre(1, 0, 1, 0));
    EXPECT_EQ(diarizer->timeline()->speakers().at(1), anna);
    // Now that somebody has spoken, the next recording is of other people.
    diarizer->processComplete(samples, {}, {});
    EXPECT_THAT(order(), ElementsAre(0, 1, 0, 1));
    EXPECT_EQ(diarizer->timeline()->speakers().at(0)->name(), std::nullopt);

    // The end of a session doesn't affect the one that follows an enrolment.
    diarizer->finalizeSession();
    EXPECT_TRUE(diarizer->enrollSpeaker(part(samples, 22, 29.4), {}, "Ben", true));
    diarizer->process(part(samples, 0, 2));
    EXPECT_TRUE(diarizer->finalizeSession());
    EXPECT_EQ(diarizer->numFramesProcessed(), 26);
}

TEST(SortformerDiarizer, NeedsAModelOnceThereIsEnoughAudio) {
    SortformerDiarizer diarizer;
    EXPECT_FALSE(diarizer.process(std::vector<float>(16679)));
    EXPECT_THROW(diarizer.process(std::vector<float>(1)), SortformerError);
    EXPECT_THROW(diarizer.finalizeSession(), SortformerError);
    EXPECT_THROW(diarizer.processComplete({}, {}, {}), SortformerError);
}

TEST(SortformerConfig, CorrectsInconsistentLengths) {
    const auto corrected = [](std::int64_t chunk, std::int64_t fifo, std::int64_t period, std::int64_t cache,
                              std::int64_t silence) {
        SortformerConfig config;
        config.chunkLen = chunk;
        config.fifoLen = fifo;
        config.spkcacheUpdatePeriod = period;
        config.spkcacheLen = cache;
        config.spkcacheSilFramesPerSpk = silence;
        config = config.corrected();
        return std::vector{config.chunkLen, config.spkcacheLen, config.spkcacheUpdatePeriod};
    };
    EXPECT_THAT(corrected(-3, 40, 31, 188, 3), ElementsAre(1, 188, 31));
    EXPECT_THAT(corrected(6, 0, 31, 20, 10), ElementsAre(6, 44, 6));
    EXPECT_THAT(corrected(6, 0, 2, 188, 3), ElementsAre(6, 188, 6));
}

TEST(SortformerStateUpdater, MovesFramesFromTheQueueToTheCache) {
    const SortformerConfig config;
    const SortformerStateUpdater updater(config);
    SortformerStreamingState state(config);
    const std::vector<float> chunk(6 * 512, 1);
    std::vector<std::int64_t> spills;
    for (int i = 1; i <= 40; ++i) {
        const std::int64_t before = state.fifoLength;
        std::vector<float> preds(std::size_t(4 * (state.spkcacheLength + before + 6)));
        for (std::size_t frame = 0; frame < preds.size(); frame += 4) preds[frame] = 0.9f;
        const std::span<const float> enough = preds;
        EXPECT_THROW(updater.streamingUpdate(state, chunk, enough.first(preds.size() - 1), 0, 0),
                     SortformerError);
        EXPECT_EQ(updater.streamingUpdate(state, chunk, preds, 0, 0).confirmedFrameCount(), 6);
        if (state.fifoLength < before) spills.push_back(i);
        EXPECT_EQ(state.spkcachePreds.has_value(), i >= 38);
    }
    EXPECT_THAT(spills, ElementsAre(7, 12, 18, 23, 28, 33, 38));
    EXPECT_EQ(state.spkcacheLength, 188);
    // One speaker fills the whole cache, except for the places reserved for silence.
    for (std::size_t frame = 0; frame < 188; ++frame)
        EXPECT_EQ(state.spkcachePreds->at(4 * frame), frame < 176 ? 0.9f : 0) << frame;
}

TEST(SortformerSpeakerStitcher, MatchesSpeakersAcrossWindows) {
    const std::vector<float> global{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0},
        window{0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0}; // their order here is 1, 2, 0
    EXPECT_THAT(SortformerSpeakerStitcher::alignment(global, window, 3, 4), ElementsAre(2, 0, 1, 3));
    EXPECT_THAT(SortformerSpeakerStitcher::alignment(global, window, 4, 4), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(SortformerSpeakerStitcher::alignment(std::vector<float>(12), window, 3, 4),
                ElementsAre(0, 1, 2, 3));
}

TEST(OfflineSortformerDiarizer, JoinsWindows) {
    // Records the number of mel frames of each window, and puts the speaker into another slot every time.
    std::vector<std::int32_t> lengths;
    OfflineSortformerDiarizer diarizer;
    EXPECT_THROW(diarizer.processComplete(std::vector<float>(1)), SortformerError);
    diarizer.initialize(OfflineSortformerModels(
        makeModel({{"mel", {{1, 128, 3072}}}, {"mel_length", {{1}}}}, {{"speaker_preds", {{1, 384, 4}}}},
                  [&](const platform::MLFeatureProvider& input) -> Outputs {
                      lengths.push_back(input.multiArray("mel_length")->toInts()[0]);
                      const MLMultiArray predictions = zeros({1, 384, 4});
                      for (std::int64_t frame = 0; frame < 384; ++frame)
                          predictions.set({0, frame, std::int64_t(lengths.size()) % 4},
                                          lengths.size() == 1 ? 0.8 : 0.6);
                      return {{"speaker_preds", predictions}};
                  })));
    const auto run = [&](std::int64_t melFrames) {
        lengths.clear();
        return diarizer.processComplete(std::vector<float>(std::size_t((melFrames - 1) * 160)));
    };
    const auto timeline = run(6001);
    EXPECT_THAT(lengths, ElementsAre(3072, 3072, 1457));
    EXPECT_EQ(timeline->numFinalizedFrames(), 751);
    EXPECT_THAT(turns(*timeline), ElementsAre(testing::FieldsAre(0, testing::FloatNear(60.08f, 1e-3f), 1)));
    EXPECT_FLOAT_EQ(timeline->probability(1, 283), 0.8f);
    EXPECT_FLOAT_EQ(timeline->probability(1, 284), 0.7f);
    EXPECT_FLOAT_EQ(timeline->probability(1, 384), 0.6f);
    run(3072);
    EXPECT_THAT(lengths, ElementsAre(3072, 800));
    EXPECT_EQ(run(1000)->numFinalizedFrames(), 125);
    EXPECT_THAT(lengths, ElementsAre(1000));
    EXPECT_EQ(diarizer.processComplete(std::vector<float>())->numFrames(), 0);
}
