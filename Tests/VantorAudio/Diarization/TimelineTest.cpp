#include "VantorAudio/Diarization/DiarizationDER.h"
#include "VantorAudio/Diarization/Timeline/DiarizerTimeline.h"

#include <gmock/gmock.h>

#include <cmath>
#include <tuple>

using namespace vantor;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// The first frame of each stretch of speech, and the one after the last.
using Spans = std::vector<std::pair<std::int64_t, std::int64_t>>;

Spans spans(const std::vector<DiarizerSegment>& segments) {
    Spans result;
    for (const DiarizerSegment& segment : segments) result.emplace_back(segment.startFrame, segment.endFrame);
    return result;
}

/// Returns probabilities of 0.9 within the spans, and of 0.1 elsewhere.
std::vector<float> speech(std::size_t frames, const Spans& spans) {
    std::vector<float> values(frames, 0.1f);
    for (const auto& [start, end] : spans) std::fill(values.begin() + start, values.begin() + end, 0.9f);
    return values;
}

TEST(DiarizerTimeline, ConvertsProbabilitiesToSegments) {
    const DiarizerTimelineConfig twoThresholds{.onsetThreshold = 0.6f, .offsetThreshold = 0.4f};
    const std::vector<float> shortInTheMiddle = speech(30, {{1, 5}, {7, 9}, {11, 15}});
    const struct {
        DiarizerTimelineConfig config;
        std::vector<float> frames;
        Spans finalized, tentative;
    } cases[] = {
        // Speech begins above the first threshold and ends below the second. By default, both are 0.5.
        {{}, {0.5f, 0.5f, 0.4f}, {}, {}},
        {{}, {0.6f, 0.5f, 0.5f, 0.49f, 0.1f}, {{0, 3}}, {}},
        {twoThresholds, {0.55f, 0.7f, 0.45f, 0.4f, 0.39f, 0.1f}, {{1, 4}}, {}},
        // Pauses of up to `minFramesOff` are bridged.
        {{.minFramesOff = 2}, speech(14, {{1, 3}, {5, 7}}), {{1, 7}}, {}},
        {{.minFramesOff = 2}, speech(14, {{1, 3}, {6, 8}}), {{1, 3}, {6, 8}}, {}},
        // Speech that is too short neither joins its neighbours nor shortens the pause between them.
        {{.minFramesOn = 3, .minFramesOff = 4}, shortInTheMiddle, {{1, 5}, {11, 15}}, {}},
        {{.minFramesOn = 3, .minFramesOff = 6}, shortInTheMiddle, {{1, 15}}, {}},
        // Padding may begin before the recording.
        {{.onsetPadFrames = 2, .offsetPadFrames = 3}, speech(12, {{0, 2}}), {{0 - 2, 2 + 3}}, {}},
        // A segment is tentative while later frames may still extend it.
        {{.minFramesOff = 3}, speech(6, {{1, 3}}), {}, {{1, 3}}},
        {{}, speech(6, {{4, 6}}), {}, {{4, 6}}},
        {{.minFramesOn = 3}, speech(6, {{4, 6}}), {}, {}},
    };
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(i);
        // The segments are the same whether the frames come all at once or one by one.
        DiarizerTimeline whole(cases[i].config), pieces(cases[i].config);
        const auto update = whole.addPredictions(cases[i].frames, {});
        EXPECT_EQ(spans(update.finalizedSegments), cases[i].finalized);
        EXPECT_EQ(spans(update.tentativeSegments), cases[i].tentative);
        Spans finalized;
        for (float frame : cases[i].frames)
            for (const auto& span : spans(pieces.addPredictions({frame}, {}).finalizedSegments))
                finalized.push_back(span);
        EXPECT_EQ(finalized, cases[i].finalized);
    }
}

TEST(DiarizerTimeline, TheTentativeTailIsReplacedByTheNextChunk) {
    DiarizerTimeline timeline{DiarizerTimelineConfig{}};
    auto update = timeline.addPredictions({0.1f}, {0.9f, 0.9f});
    EXPECT_THAT(update.finalizedSegments, IsEmpty());
    EXPECT_EQ(spans(update.tentativeSegments), (Spans{{1, 3}}));
    update = timeline.addPredictions({0.9f, 0.9f, 0.7f, 0.1f, 0.1f}, {});
    EXPECT_EQ(spans(update.finalizedSegments), (Spans{{1, 4}}));
    EXPECT_NEAR(update.finalizedSegments[0].activity, (0.9f + 0.9f + 0.7f) / 3, 1e-6f);
    const auto speaker = timeline.speakers().at(0);
    EXPECT_EQ(speaker->segmentCount(), 1u);
    EXPECT_EQ(speaker->description(), "Speaker 0");
    EXPECT_FLOAT_EQ(speaker->speechDuration(), 3 * 0.08f);
}

TEST(DiarizerTimeline, ContinuesAfterItsEndWithoutRepeatingASegment) {
    DiarizerTimeline timeline{DiarizerTimelineConfig{}};
    timeline.addPredictions({0.1f, 0.9f, 0.9f}, {});
    timeline.finalize();
    EXPECT_EQ(spans(timeline.speakers().at(0)->finalizedSegments()), (Spans{{1, 3}}));
    timeline.addPredictions({0.1f, 0.1f, 0.9f, 0.1f, 0.1f}, {});
    EXPECT_EQ(spans(timeline.speakers().at(0)->finalizedSegments()), (Spans{{1, 3}, {5, 6}}));
}

TEST(DiarizerTimeline, KeepsTheNewestProbabilities) {
    auto config = DiarizerTimelineConfig::defaults(/*numSpeakers=*/2, 0.1f);
    config.maxStoredFrames = 2;
    DiarizerTimeline timeline(config);
    // Frames 0 to 2 and the tentative frame 3, with one value for each of the two speakers.
    timeline.addPredictions({0, 1, 2, 3, 4, 5}, {6, 7});
    EXPECT_THAT(timeline.finalizedPredictions(), ElementsAre(2, 3, 4, 5));
    EXPECT_EQ(timeline.probability(/*speaker=*/1, /*frame=*/2), 5);
    EXPECT_TRUE(std::isnan(timeline.probability(0, 0))) << "no longer stored";
    EXPECT_EQ(timeline.tentativeProbability(0, 3), 6);
    EXPECT_TRUE(std::isnan(timeline.tentativeProbability(2, 3))) << "there is no speaker 2";
    EXPECT_EQ(timeline.numFrames(), 4);
}

TEST(DiarizerTimeline, NeedsSpeakersAndWholeFrames) {
    DiarizerTimeline timeline(DiarizerTimelineConfig::defaults(/*numSpeakers=*/2, 0.1f));
    EXPECT_THAT(
        [&] {
            timeline.addPredictions({1, 2, 3}, {1});
        },
        testing::ThrowsMessage<DiarizerTimelineError>(
            "The number of finalized predictions (3) isn't a multiple of the speaker count (2)."));
    EXPECT_EQ(timeline.numFrames(), 0);
    EXPECT_THROW(DiarizerTimeline(DiarizerTimelineConfig::defaults(/*numSpeakers=*/0, 0.1f)),
                 std::invalid_argument);
}

/// Two frames with a probability for each of three speakers: in the first one, the last speaker talks.
const std::vector<float> lastSpeakerTalks{0.1f, 0.1f, 0.9f, 0.1f, 0.1f, 0.1f};

TEST(DiarizerTimeline, GivesNewSpeakersAFreeSlot) {
    DiarizerTimeline timeline(DiarizerTimelineConfig::defaults(/*numSpeakers=*/3, 0.1f));
    timeline.upsertSpeaker("Anna");
    timeline.addPredictions(lastSpeakerTalks, {});
    EXPECT_EQ(timeline.upsertSpeaker("Ben")->index(), 1);
    EXPECT_EQ(timeline.upsertSpeaker("Cleo"), nullptr) << "Anna, Ben and the last speaker have all the slots";
    EXPECT_EQ(timeline.upsertSpeaker("Cleo", /*slot=*/3), nullptr) << "there is no such slot";
}

TEST(DiarizerTimeline, RestoresASnapshot) {
    DiarizerTimeline timeline(DiarizerTimelineConfig::defaults(/*numSpeakers=*/3, 0.1f));
    const auto anna = timeline.upsertSpeaker("Anna");
    timeline.addPredictions(lastSpeakerTalks, {});
    const auto snapshot = timeline.takeSnapshot();
    timeline.upsertSpeaker("Ben");
    anna->rename("Hanna");
    timeline.addPredictions(lastSpeakerTalks, {});

    timeline.rollback(snapshot, /*keepingSpeakers=*/true);
    EXPECT_EQ(anna->name(), "Hanna");
    EXPECT_EQ(timeline.speakers().size(), 3u);
    EXPECT_EQ(timeline.speakers().at(2)->segmentCount(), 1u) << "the one from before the snapshot";
    timeline.rollback(snapshot, /*keepingSpeakers=*/false);
    EXPECT_EQ(anna->name(), "Anna");
    EXPECT_EQ(timeline.speakers().size(), 2u) << "Ben came later";
    const DiarizerTimeline restored(DiarizerTimeline::ConfiguredSnapshot{timeline.config(), snapshot});
    EXPECT_EQ(restored.speakers().at(0)->name(), "Anna");
}

TEST(DiarizerTimeline, AResetKeepsTheChosenSpeakers) {
    DiarizerTimeline timeline(DiarizerTimelineConfig::defaults(/*numSpeakers=*/3, 0.1f));
    timeline.upsertSpeaker("Anna");
    timeline.addPredictions(lastSpeakerTalks, {});
    timeline.resetKeeping([](const DiarizerSpeaker& speaker) { return speaker.name().has_value(); });
    EXPECT_EQ(timeline.speakers().size(), 1u);
    EXPECT_FALSE(timeline.hasSegments());
}

TEST(DiarizerTimeline, ANewSpeakerTakesOverTheOpenSegment) {
    for (const bool transfers : {true, false}) {
        DiarizerTimeline timeline{DiarizerTimelineConfig{}};
        timeline.addPredictions(speech(10, {{1, 3}, {7, 10}}), {}); // the second segment isn't over yet
        const auto somebody = timeline.speakers().at(0);
        const auto anna = std::make_shared<DiarizerSpeaker>(9, "Anna");
        EXPECT_EQ(timeline.upsertSpeaker(anna, /*slot=*/0, /*transferCurrentSegment=*/transfers), anna);
        EXPECT_EQ(anna->index(), 0) << "she has moved to this slot";
        EXPECT_EQ(spans(somebody->finalizedSegments()), (Spans{{1, 3}}));
        EXPECT_EQ(anna->segmentCount(), transfers ? 1u : 0u);
        timeline.addPredictions({0.9f, 0.1f, 0.1f}, {}); // one more frame of speech, then two of silence
        EXPECT_EQ(spans(anna->finalizedSegments()), transfers ? (Spans{{7, 11}}) : (Spans{{10, 11}}));
    }
}

TEST(DiarizerSegment, JoinsAndCompares) {
    constexpr float frameSeconds = 0.08f;
    const auto segment = [](int start, int end, float activity = 0, bool isFinalized = true) {
        return DiarizerSegment(/*speakerIndex=*/0, start, end, isFinalized, frameSeconds, activity);
    };
    DiarizerSegment joined = segment(0, 4, 0.8f);
    joined.absorb(segment(6, 8, 0.2f));
    EXPECT_FLOAT_EQ(joined.activity, (4 * 0.8f + 2 * 0.2f) / 6);
    // Activity and finality don't count for a comparison.
    EXPECT_EQ(joined, segment(0, 8, /*activity=*/0, /*isFinalized=*/false));
    EXPECT_TRUE(segment(0, 5).overlaps(segment(5, 8))) << "touching is enough";
    EXPECT_FALSE(segment(0, 5).overlaps(segment(6, 8)));

    const auto ofTimes = [](float start, float end) {
        return DiarizerSegment::ofTimes(/*speakerIndex=*/0, start, end, /*isFinalized=*/true, frameSeconds);
    };
    EXPECT_EQ(ofTimes(0.04f, 0.2f), segment(1, 3)) << "0.5 and 2.5 frames are rounded up";
    EXPECT_THROW(ofTimes(NAN, 1), std::invalid_argument);
}

TEST(DiarizerSpeaker, KeepsFinalizedAndTentativeSegments) {
    DiarizerSpeaker speaker(2);
    const auto append = [&](int start, int end, bool isFinalized) {
        speaker.append({/*speakerIndex=*/2, start, end, isFinalized, /*frameDurationSeconds=*/0.5f});
    };
    append(0, 4, /*isFinalized=*/true);
    append(5, 6, /*isFinalized=*/true);
    append(7, 10, /*isFinalized=*/false);
    // Segments, seconds, frames.
    EXPECT_EQ(std::tuple(speaker.segmentCount(), speaker.speechDuration(), speaker.numSpeechFrames()),
              std::tuple(3, 4, 8));
    EXPECT_EQ(std::tuple(speaker.finalizedSegmentCount(), speaker.finalizedSpeechDuration(),
                         speaker.numFinalizedSpeechFrames()),
              std::tuple(2, 2.5, 5));
    EXPECT_EQ(std::tuple(speaker.tentativeSegmentCount(), speaker.tentativeSpeechDuration(),
                         speaker.numTentativeSpeechFrames()),
              std::tuple(1, 1.5, 3));

    EXPECT_FALSE(speaker.popLastIf([](const auto& last) { return last.isFinalized; }))
        << "the last one is tentative";
    EXPECT_EQ(speaker.popLastFinalized()->startFrame, 5);
    EXPECT_EQ(speaker.popLast()->startFrame, 7);
    EXPECT_EQ(speaker.lastSegment()->startFrame, 0);
    EXPECT_FALSE(speaker.popLastTentative());
}

TEST(DiarizationDER, CountsEachKindOfError) {
    const DERSpeakerSegment a{"A", 0, 2};
    const struct {
        std::vector<DERSpeakerSegment> reference, found;
        double collar;
        DERResult expected;
    } cases[] = {
        // A quarter of A's speech is missed.
        {{a}, {{"x", 0, 1.5}}, 0, {.der = 0.25, .miss = 0.5, .totalRefSpeech = 2, .mapping = {{"x", "A"}}}},
        // With the collar, the first and the last half second of the reference don't count.
        {{a}, {{"x", 0, 1.5}}, 0.5, {.totalRefSpeech = 1, .mapping = {{"x", "A"}}}},
        // B is taken for A.
        {{a, {"B", 2, 3}},
         {{"x", 0, 3}},
         0,
         {.der = 1 / 3.0, .confusion = 1, .totalRefSpeech = 3, .mapping = {{"x", "A"}}}},
        // From 1 to 2, only one of two voices is heard.
        {{a, {"B", 1, 3}},
         {{"x", 0, 1}, {"y", 1, 3}},
         0,
         {.der = 0.25, .miss = 1, .totalRefSpeech = 4, .mapping = {{"x", "A"}, {"y", "B"}}}},
        {{}, {{"x", 0, 1}}, 0, {.falseAlarm = 1}},
        {{}, {}, 0, {}},
    };
    for (const auto& [reference, found, collar, expected] : cases)
        EXPECT_EQ(DiarizationDER::compute(reference, found, /*frameStep=*/0.5, collar), expected);
    EXPECT_THROW(DiarizationDER::compute({}, {}, /*frameStep=*/0), std::invalid_argument);
    const std::vector endless{DERSpeakerSegment{"A", 0, INFINITY}};
    EXPECT_THROW(DiarizationDER::compute(endless, {}), std::invalid_argument);
}

} // namespace
