#include "Platform/Compute/Matrix.h"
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
constexpr std::int64_t slots = 4; ///< columns of the network's output, one for each speaker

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

/// Returns what the network is known to find in each of the six recordings.
Json knownResults() {
    Json results = Json::parse(platform::files::read(folder / "recordings/expected.json"));
    EXPECT_EQ(results.object()->size(), 6u);
    return results;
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

using Turn = std::tuple<float, float, std::int64_t>; ///< start, end, slot
std::vector<Turn> turns(const DiarizerTimeline& timeline) {
    std::vector<Turn> turns;
    for (const auto& [slot, speaker] : timeline.speakers())
        for (const DiarizerSegment& segment : speaker->finalizedSegments())
            turns.emplace_back(segment.startTime(), segment.endTime(), slot);
    std::sort(turns.begin(), turns.end());
    return turns;
}

/// Compares each frame's probabilities ("activity") and all turns with one of the `knownResults`.
void expectResult(const DiarizerTimeline& timeline, const platform::JsonRecord& expected) {
    const std::vector<float> probabilities = timeline.finalizedPredictions();
    const Json frameList = expected.required<Json>("activity"), turnList = expected.required<Json>("turns");
    const Json::Array& frames = *frameList.array();
    ASSERT_EQ(probabilities.size(), frames.size() * slots);
    double worst = 0;
    for (std::size_t i = 0; i < probabilities.size(); ++i) {
        const Json::Array& frame = *frames[i / slots].array();
        worst = std::max(worst, std::abs(probabilities[i] - *frame[i % slots].number()));
    }
    // Differences in rounding reach 0.001. The file has three digits, which adds 0.0005. The rest is reserve.
    EXPECT_LT(worst, 0.0016);

    std::vector<Turn> wanted;
    for (const Json& turn : *turnList.array()) {
        const Json::Array& values = *turn.array();
        wanted.emplace_back(*values[0].number(), *values[1].number(), *values[2].wholeNumber());
    }
    std::sort(wanted.begin(), wanted.end());
    const auto found = turns(timeline);
    ASSERT_EQ(found.size(), wanted.size());
    for (std::size_t i = 0; i < found.size(); ++i) {
        const auto& [start, end, slot] = found[i];
        const auto& [wantedStart, wantedEnd, wantedSlot] = wanted[i];
        EXPECT_NEAR(start, wantedStart, 0.001);
        EXPECT_NEAR(end, wantedEnd, 0.001);
        EXPECT_EQ(slot, wantedSlot);
    }
}

TEST(SlowSortformerTests, TellsSpeakersApartLive) {
    const Json expected = knownResults();
    const auto diarizer = makeDiarizer();
    std::size_t pieceLength = 777;
    for (const auto& [name, record] : *expected.object()) {
        SCOPED_TRACE(name);
        diarizer->reset();
        stream(*diarizer, recording(name), pieceLength);
        expectResult(*diarizer->timeline(), platform::JsonRecord(record));
        pieceLength *= 5; // in the end, all at once
    }
}

TEST(SlowSortformerTests, TellsSpeakersApartInWholeRecordings) {
    // Found in the cache, without the hub.
    ModelHub::setOfflineMode(true);
    SortformerDiarizer diarizer;
    diarizer.initialize(SortformerModels::loadFromHuggingFace(diarizer.config(), folder));
    ModelHub::setOfflineMode(false);
    const Json expected = knownResults();
    for (const auto& [name, record] : *expected.object()) {
        SCOPED_TRACE(name);
        expectResult(*diarizer.processComplete(folder / "recordings" / name, {}),
                     platform::JsonRecord(record));
    }
}

TEST(SortformerDiarizer, ContinuesAfterAFailure) {
    const Json expected = knownResults();
    const std::vector<float> samples = recording("two-short.flac");
    constexpr int frames = 30'000 / 80 + 1; // one every 80 ms, the first at 0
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
    for (int start = 0; start < 30; start += 3) {
        diarizer->addAudio(part(samples, start, start + 3));
        retryUntilDone([&] { return diarizer->process(); });
    }
    EXPECT_TRUE(retryUntilDone([&] { return diarizer->finalizeSession(); }));
    EXPECT_GT(predictions, frames / diarizer->config().chunkLen + 1) << "those that failed were repeated";
    expectResult(*diarizer->timeline(), platform::JsonRecord(*expected.find("two-short.flac")));

    // The session has ended, so more sound has no effect.
    EXPECT_FALSE(diarizer->finalizeSession());
    EXPECT_FALSE(diarizer->process(samples));
    EXPECT_EQ(diarizer->numFramesProcessed(), frames);
}

/// Learns a voice from a clip. If the diarizer already knows the voice by a name, does so only with
/// `mayRename`.
std::shared_ptr<DiarizerSpeaker> enroll(SortformerDiarizer& diarizer, std::span<const float> clip,
                                        const char* name, bool mayRename = false) {
    return diarizer.enrollSpeaker(clip, {}, name, mayRename);
}

TEST(SlowSortformerTests, RecognisesEnrolledSpeakersInTheNextRecording) {
    const std::vector<float> samples = recording("two-short.flac"); // Anna, Ben, Anna, Ben
    const auto diarizer = makeDiarizer();
    stream(*diarizer, part(samples, 0, 5), 16000);
    diarizer->reset(); // forgets this session
    const auto annasVoice = part(samples, 17.1, 21.7), bensVoice = part(samples, 22, 29.4);
    const auto ben = enroll(*diarizer, bensVoice, "Ben"), anna = enroll(*diarizer, annasVoice, "Anna");
    ASSERT_TRUE(ben && anna);
    EXPECT_EQ(ben->index(), 0);
    EXPECT_EQ(anna->index(), 1);

    const auto speakersInOrder = [&] {
        std::vector<std::int64_t> speakers;
        for (const auto& [start, end, slot] : turns(*diarizer->timeline())) speakers.push_back(slot);
        speakers.erase(std::unique(speakers.begin(), speakers.end()), speakers.end());
        return speakers;
    };
    diarizer->processComplete(samples, {}, {});
    EXPECT_THAT(speakersInOrder(), ElementsAre(1, 0, 1, 0));
    EXPECT_EQ(diarizer->timeline()->speakers().at(1), anna);
    // In a second recording, nobody is enrolled any more, and speakers are numbered as they appear.
    diarizer->processComplete(samples, {}, {});
    EXPECT_THAT(speakersInOrder(), ElementsAre(0, 1, 0, 1));
    EXPECT_EQ(diarizer->timeline()->speakers().at(0)->name(), std::nullopt);
}

TEST(SlowSortformerTests, AnUnusableClipChangesNothing) {
    const std::vector<float> samples = recording("two-short.flac");
    const auto diarizer = makeDiarizer();
    const auto bensVoice = part(samples, 22, 29.4);
    const auto ben = enroll(*diarizer, bensVoice, "Ben");
    const auto before = diarizer->state().fifo;
    EXPECT_FALSE(enroll(*diarizer, part(samples, 13, 16.4), "Carl")) << "it is Ben's voice";
    EXPECT_FALSE(enroll(*diarizer, part(samples, 13, 13.5), "Carl", /*mayRename=*/true)) << "too short";
    EXPECT_FALSE(enroll(*diarizer, part(samples, 2, 10), "Carl", /*mayRename=*/true)) << "nobody speaks";
    EXPECT_EQ(diarizer->state().fifo, before);
    EXPECT_EQ(ben->name(), "Ben");
}

TEST(SlowSortformerTests, AnEnrolmentAfterTheEndBeginsAnotherSession) {
    const std::vector<float> samples = recording("two-short.flac");
    const auto diarizer = makeDiarizer();
    stream(*diarizer, part(samples, 0, 5), 16000); // ends the session
    const auto bensVoice = part(samples, 22, 29.4);
    EXPECT_TRUE(enroll(*diarizer, bensVoice, "Ben"));
    diarizer->process(part(samples, 0, 2));
    EXPECT_TRUE(diarizer->finalizeSession());
    EXPECT_EQ(diarizer->numFramesProcessed(), 2'000 / 80 + 1); // one every 80 ms, the first at 0
}

TEST(SortformerDiarizer, NeedsAModelOnceThereIsEnoughAudio) {
    SortformerDiarizer diarizer;
    constexpr std::size_t chunk = 6, context = 7, melFrames = (chunk + context) * 8;
    // There is a mel frame every 160 samples. Each covers 400 samples, 200 before and 200 after its middle.
    // The middle of the first one is the beginning of the recording.
    constexpr std::size_t enough = (melFrames - 1) * 160 + 200;
    EXPECT_FALSE(diarizer.process(std::vector<float>(enough - 1)));
    EXPECT_THROW(diarizer.process(std::vector<float>(1)), SortformerError);
    EXPECT_THROW(diarizer.finalizeSession(), SortformerError);
    EXPECT_THROW(diarizer.processComplete({}, {}, {}), SortformerError);
}

TEST(SortformerConfig, CorrectsInconsistentLengths) {
    constexpr std::int64_t chunkLen = 6; // by default
    const std::pair<SortformerConfig, SortformerConfig> cases[] = {
        // configured, corrected
        {{.chunkLen = -3}, {.chunkLen = 1}},
        // For each speaker (slot), the cache needs room for the silent frames and at least one of speech.
        {{.spkcacheLen = 20, .spkcacheSilFramesPerSpk = 10},
         {.spkcacheLen = slots * (10 + 1), .spkcacheSilFramesPerSpk = 10}},
        // `spkcacheUpdatePeriod` is how many frames leave a full queue at once: at least as many as a chunk
        // adds, and at most the whole queue and a chunk.
        {{.spkcacheUpdatePeriod = 2}, {.spkcacheUpdatePeriod = chunkLen}},
        {{.fifoLen = 0}, {.fifoLen = 0, .spkcacheUpdatePeriod = 0 + chunkLen}},
    };
    for (const auto& [configured, corrected] : cases) EXPECT_EQ(configured.corrected(), corrected);
}

TEST(SortformerStateUpdater, MovesFramesFromTheQueueToTheCache) {
    // Each chunk adds ten frames to the queue. When there are more than 20, the first 15 move to the cache.
    const SortformerConfig config{
        .chunkLen = 10, .fifoLen = 20, .spkcacheLen = 40, .spkcacheUpdatePeriod = 15};
    const SortformerStateUpdater updater(config);
    SortformerStreamingState state(config);
    const std::vector<float> chunk(std::size_t(config.chunkLen * config.preEncoderDims), 1);
    const auto update = [&](std::span<const float> probabilities) {
        return updater.streamingUpdate(state, chunk, probabilities, /*leftContext=*/0, /*rightContext=*/0);
    };
    std::vector<std::int64_t> queue, cache; // their lengths after each chunk
    for (int i = 1; i <= 6; ++i) {
        EXPECT_FALSE(state.spkcachePreds) << "stored only once the cache has overflowed";
        const std::int64_t frames = state.spkcacheLength + state.fifoLength + config.chunkLen;
        platform::Matrix<float> probabilities(std::size_t(frames), slots);
        for (std::int64_t frame = 0; frame < frames; ++frame)
            probabilities(std::size_t(frame), 0) = 0.9f; // always the first speaker
        EXPECT_THROW(update(probabilities.values().first(probabilities.values().size() - 1)),
                     SortformerError);
        EXPECT_EQ(update(probabilities.values()).confirmedFrameCount(), config.chunkLen);
        queue.push_back(state.fifoLength);
        cache.push_back(state.spkcacheLength);
    }
    EXPECT_THAT(queue, ElementsAre(10, 20, 15, 10, 20, 15));
    EXPECT_THAT(cache, ElementsAre(0, 0, 15, 30, 30, 40)) << "the cache is full";
    // One speaker fills the whole cache, except for the places reserved for silence.
    const std::int64_t speechFrames = config.spkcacheLen - slots * config.spkcacheSilFramesPerSpk;
    ASSERT_TRUE(state.spkcachePreds);
    for (std::int64_t frame = 0; frame < config.spkcacheLen; ++frame)
        EXPECT_EQ(state.spkcachePreds->at(std::size_t(frame * slots)), frame < speechFrames ? 0.9f : 0)
            << frame;
}

TEST(SortformerSpeakerStitcher, MatchesSpeakersAcrossWindows) {
    // Three speakers talk in turn, one in each frame. The speaker in slot 0 of the window has slot 2 in the
    // recording so far, and the others have changed, too.
    const platform::Matrix<float> recorded{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};
    const platform::Matrix<float> window{{0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 0}};
    const platform::Matrix<float> silence(3, slots);
    const auto slotsInRecording = [&](const platform::Matrix<float>& recording, std::int64_t sharedFrames) {
        return SortformerSpeakerStitcher::alignment(recording.values(), window.values(), sharedFrames, slots);
    };
    EXPECT_THAT(slotsInRecording(recorded, 3), ElementsAre(2, 0, 1, 3));
    EXPECT_THAT(slotsInRecording(recorded, 4), ElementsAre(0, 1, 2, 3)) << "there is no fourth frame";
    EXPECT_THAT(slotsInRecording(silence, 3), ElementsAre(0, 1, 2, 3));
}

/// The network takes a window of 3072 mel frames, and has an output frame for every eight. Neighbouring
/// windows share 100 output frames.
class OfflineSortformerTest : public testing::Test {
protected:
    static constexpr std::int64_t subsampling = 8, outputFrames = 384, window = outputFrames * subsampling,
                                  step = window - 100 * subsampling;
    std::vector<std::int32_t> windowLengths; ///< in mel frames
    OfflineSortformerDiarizer diarizer;

    /// The network reports a single speaker: in the first window in slot 1, with a probability of 0.8, and in
    /// each later one in the next slot, with 0.6.
    OfflineSortformerTest() {
        diarizer.initialize(OfflineSortformerModels(
            makeModel({}, {}, [this](const platform::MLFeatureProvider& input) -> Outputs {
                windowLengths.push_back(input.multiArray("mel_length")->toInts()[0]);
                const std::int64_t slot = std::ssize(windowLengths);
                const MLMultiArray predictions = zeros({1, outputFrames, slots});
                for (std::int64_t frame = 0; frame < outputFrames; ++frame)
                    predictions.set({0, frame, slot}, slot == 1 ? 0.8 : 0.6);
                return {{"speaker_preds", predictions}};
            })));
    }
    std::shared_ptr<DiarizerTimeline> process(std::int64_t melFrames) {
        windowLengths.clear();
        const std::int64_t samples = (melFrames - 1) * 160; // a frame every 160 samples, the first at 0
        return diarizer.processComplete(std::vector<float>(std::size_t(samples)));
    }
};

TEST_F(OfflineSortformerTest, JoinsOverlappingWindows) {
    constexpr std::int64_t lastWindow = window / 2, melFrames = 2 * step + lastWindow;
    const auto timeline = process(melFrames);
    EXPECT_THAT(windowLengths, ElementsAre(window, window, lastWindow));
    EXPECT_EQ(timeline->numFinalizedFrames(), melFrames / subsampling);
    // The network moved the speaker to another slot in each window, but it is a single turn.
    const float seconds = float(melFrames) * 0.01f;
    EXPECT_THAT(turns(*timeline), ElementsAre(testing::FieldsAre(0, testing::FloatNear(seconds, 1e-3f), 1)));
    // Where two windows overlap, the result is their mean.
    constexpr std::int64_t overlapStart = step / subsampling, overlapEnd = window / subsampling;
    EXPECT_FLOAT_EQ(timeline->probability(/*speaker=*/1, overlapStart - 1), 0.8f);
    EXPECT_FLOAT_EQ(timeline->probability(1, overlapStart), (0.8f + 0.6f) / 2);
    EXPECT_FLOAT_EQ(timeline->probability(1, overlapEnd), 0.6f);
}

TEST_F(OfflineSortformerTest, AnotherWindowFollowsAFullOne) {
    process(window);
    EXPECT_THAT(windowLengths, ElementsAre(window, window - step));
    EXPECT_EQ(process(1001)->numFinalizedFrames(), 1000 / subsampling + 1) << "rounded up";
    EXPECT_THAT(windowLengths, ElementsAre(1001));
    EXPECT_EQ(diarizer.processComplete(std::vector<float>())->numFrames(), 0);
}

TEST_F(OfflineSortformerTest, NeedsAModel) {
    EXPECT_THROW(OfflineSortformerDiarizer().processComplete(std::vector<float>(1)), SortformerError);
}

} // namespace
