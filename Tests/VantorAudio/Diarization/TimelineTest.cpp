#include "VantorAudio/Diarization/DiarizationDER.h"
#include "VantorAudio/Diarization/Timeline/DiarizerTimeline.h"

#include <gmock/gmock.h>

#include <cmath>
#include <tuple>

using namespace vantor;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Start and end of segments.
using Spans = std::vector<std::pair<std::int64_t, std::int64_t>>;

Spans spans(const std::vector<DiarizerSegment>& segments) {
    Spans result;
    for (const DiarizerSegment& segment : segments) result.emplace_back(segment.startFrame, segment.endFrame);
    return result;
}

/// Returns frames of 0.9 within the runs (first and last frame), and of 0.1 elsewhere.
std::vector<float> speech(std::size_t frames, const Spans& runs) {
    std::vector<float> values(frames, 0.1f);
    for (const auto& [first, last] : runs) std::fill(values.begin() + first, values.begin() + last + 1, 0.9f);
    return values;
}

} // namespace

TEST(DiarizerTimeline, ConvertsRunsToSegments) {
    const auto config = [](int onsetPad, int offsetPad, int minOn, int minOff) {
        DiarizerTimelineConfig settings;
        settings.onsetPadFrames = onsetPad;
        settings.offsetPadFrames = offsetPad;
        settings.minFramesOn = minOn;
        settings.minFramesOff = minOff;
        return settings;
    };
    DiarizerTimelineConfig hysteresis;
    hysteresis.onsetThreshold = 0.6f;
    hysteresis.offsetThreshold = 0.4f;
    const struct {
        DiarizerTimelineConfig config;
        std::vector<float> frames;
        Spans finalized, tentative;
    } cases[] = {
        {config(0, 0, 0, 0), {0.5f, 0.5f, 0.4f}, {}, {}},
        {config(0, 0, 0, 0), {0.6f, 0.5f, 0.5f, 0.49f, 0.1f}, {{0, 3}}, {}},
        {hysteresis, {0.55f, 0.7f, 0.45f, 0.4f, 0.39f, 0.1f}, {{1, 4}}, {}},
        {config(0, 0, 0, 2), speech(14, {{1, 2}, {5, 6}}), {{1, 7}}, {}},
        {config(0, 0, 0, 2), speech(14, {{1, 2}, {6, 7}}), {{1, 3}, {6, 8}}, {}},
        // A run that is too short neither joins its neighbours nor shortens the pause between them.
        {config(0, 0, 3, 4), speech(30, {{1, 4}, {7, 8}, {11, 14}}), {{1, 5}, {11, 15}}, {}},
        {config(0, 0, 3, 6), speech(30, {{1, 4}, {7, 8}, {11, 14}}), {{1, 15}}, {}},
        {config(2, 3, 0, 0), speech(12, {{0, 1}}), {{-2, 5}}, {}},
        {config(0, 0, 0, 3), speech(6, {{1, 2}}), {}, {{1, 3}}},
        {config(0, 0, 0, 0), speech(6, {{4, 5}}), {}, {{4, 6}}},
        {config(0, 0, 3, 0), speech(6, {{4, 5}}), {}, {}},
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
    EXPECT_NEAR(update.finalizedSegments[0].activity, 2.5f / 3, 1e-6f);
    const auto speaker = timeline.speakers().at(0);
    EXPECT_EQ(speaker->segmentCount(), 1u);
    EXPECT_EQ(speaker->description(), "Speaker 0");
    EXPECT_FLOAT_EQ(speaker->speechDuration(), 0.24f);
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
    auto config = DiarizerTimelineConfig::defaults(2, 0.1f);
    config.maxStoredFrames = 2;
    DiarizerTimeline timeline(config);
    timeline.addPredictions({0, 1, 2, 3, 4, 5}, {6, 7});
    EXPECT_THAT(timeline.finalizedPredictions(), ElementsAre(2, 3, 4, 5));
    EXPECT_EQ(timeline.probability(1, 2), 5);
    EXPECT_TRUE(std::isnan(timeline.probability(0, 0)));
    EXPECT_EQ(timeline.tentativeProbability(0, 3), 6);
    EXPECT_TRUE(std::isnan(timeline.tentativeProbability(2, 3)));
    EXPECT_EQ(timeline.numFrames(), 4);

    try {
        timeline.addPredictions({1, 2, 3}, {1});
        FAIL();
    } catch (const DiarizerTimelineError& error) {
        EXPECT_STREQ(error.what(),
                     "The number of finalized predictions (3) isn't a multiple of the speaker count (2).");
    }
    EXPECT_EQ(timeline.numFrames(), 4);
    EXPECT_THROW(DiarizerTimeline(DiarizerTimelineConfig::defaults(0, 0.1f)), std::invalid_argument);
}

TEST(DiarizerTimeline, RestoresASnapshot) {
    DiarizerTimeline timeline(DiarizerTimelineConfig::defaults(3, 0.1f));
    const auto anna = timeline.upsertSpeaker("Anna");
    timeline.addPredictions({0.1f, 0.1f, 0.9f, 0.1f, 0.1f, 0.1f}, {});
    const auto snapshot = timeline.takeSnapshot();
    EXPECT_EQ(timeline.upsertSpeaker("Ben")->index(), 1);
    EXPECT_EQ(timeline.upsertSpeaker("Cleo"), nullptr);
    EXPECT_EQ(timeline.upsertSpeaker("Cleo", 3), nullptr);
    anna->rename("Hanna");
    timeline.addPredictions({0.1f, 0.1f, 0.9f, 0.1f, 0.1f, 0.1f}, {});

    timeline.rollback(snapshot, true);
    EXPECT_EQ(anna->name(), "Hanna");
    EXPECT_EQ(timeline.speakers().size(), 3u);
    EXPECT_EQ(timeline.speakers().at(2)->segmentCount(), 1u);
    timeline.rollback(snapshot, false);
    EXPECT_EQ(anna->name(), "Anna");
    EXPECT_EQ(timeline.speakers().size(), 2u);
    EXPECT_EQ(DiarizerTimeline(DiarizerTimeline::ConfiguredSnapshot{timeline.config(), snapshot})
                  .speakers()
                  .at(0)
                  ->name(),
              "Anna");

    timeline.resetKeeping([](const DiarizerSpeaker& speaker) { return speaker.name().has_value(); });
    EXPECT_EQ(timeline.speakers().size(), 1u);
    EXPECT_FALSE(timeline.hasSegments());
}

TEST(DiarizerTimeline, ANewSpeakerTakesOverTheOpenSegment) {
    for (const bool transfers : {true, false}) {
        DiarizerTimeline timeline{DiarizerTimelineConfig{}};
        timeline.addPredictions(speech(10, {{1, 2}, {7, 9}}), {});
        const auto before = timeline.speakers().at(0), after = std::make_shared<DiarizerSpeaker>(9, "Anna");
        EXPECT_EQ(timeline.upsertSpeaker(after, 0, transfers), after);
        EXPECT_EQ(after->index(), 0);
        EXPECT_EQ(spans(before->finalizedSegments()), (Spans{{1, 3}}));
        EXPECT_EQ(after->segmentCount(), transfers ? 1u : 0u);
        timeline.addPredictions({0.9f, 0.1f, 0.1f}, {});
        EXPECT_EQ(spans(after->finalizedSegments()), transfers ? (Spans{{7, 11}}) : (Spans{{10, 11}}));
    }
}

TEST(DiarizerSegment, JoinsAndCompares) {
    DiarizerSegment segment(0, 0, 4, true, 0.08f, 0.8f);
    segment.absorb({0, 6, 8, true, 0.08f, 0.2f});
    EXPECT_EQ(segment, DiarizerSegment(0, 0, 8, false, 0.08f));
    EXPECT_FLOAT_EQ(segment.activity, 0.6f);
    EXPECT_TRUE(DiarizerSegment(0, 0, 5, true, 1).overlaps({0, 5, 8, true, 1}));
    EXPECT_FALSE(DiarizerSegment(0, 0, 5, true, 1).overlaps({0, 6, 8, true, 1}));
    EXPECT_EQ(DiarizerSegment::ofTimes(0, 0.04f, 0.2f, true, 0.08f), DiarizerSegment(0, 1, 3, true, 0.08f));
    EXPECT_THROW(DiarizerSegment::ofTimes(0, NAN, 1, true, 0.08f), std::invalid_argument);
}

TEST(DiarizerSpeaker, KeepsFinalizedAndTentativeSegments) {
    DiarizerSpeaker speaker(2);
    speaker.append({2, 0, 4, true, 0.5f});
    speaker.append({2, 5, 6, true, 0.5f});
    speaker.append({2, 7, 10, false, 0.5f});
    EXPECT_EQ(std::tuple(speaker.segmentCount(), speaker.speechDuration(), speaker.numSpeechFrames()),
              std::tuple(3, 4, 8));
    EXPECT_EQ(std::tuple(speaker.finalizedSegmentCount(), speaker.finalizedSpeechDuration(),
                         speaker.numFinalizedSpeechFrames()),
              std::tuple(2, 2.5, 5));
    EXPECT_EQ(std::tuple(speaker.tentativeSegmentCount(), speaker.tentativeSpeechDuration(),
                         speaker.numTentativeSpeechFrames()),
              std::tuple(1, 1.5, 3));

    EXPECT_FALSE(speaker.popLastIf([](const auto& last) { return last.isFinalized; }));
    EXPECT_EQ(speaker.popLastFinalized()->startFrame, 5);
    EXPECT_EQ(speaker.popLast()->startFrame, 7);
    EXPECT_EQ(speaker.lastSegment()->startFrame, 0);
    EXPECT_FALSE(speaker.popLastTentative());
}

TEST(DiarizationDER, CountsEachKindOfError) {
    const DERSpeakerSegment a{"A", 0, 2};
    const struct {
        std::vector<DERSpeakerSegment> ref, hyp;
        double collar;
        DERResult expected; // der, confusion, false alarm, miss, speech, mapping
    } cases[] = {
        {{a}, {{"x", 0, 1.5}}, 0, {0.25, 0, 0, 0.5, 2, {{"x", "A"}}}},
        {{a}, {{"x", 0, 1.5}}, 0.5, {0, 0, 0, 0, 1, {{"x", "A"}}}},
        {{a, {"B", 2, 3}}, {{"x", 0, 3}}, 0, {1 / 3.0, 1, 0, 0, 3, {{"x", "A"}}}},
        {{a, {"B", 1, 3}}, {{"x", 0, 1}, {"y", 1, 3}}, 0, {0.25, 0, 0, 1, 4, {{"x", "A"}, {"y", "B"}}}},
        {{}, {{"x", 0, 1}}, 0, {0, 0, 1, 0, 0, {}}},
        {{}, {}, 0, {}},
    };
    for (const auto& [ref, hyp, collar, expected] : cases)
        EXPECT_EQ(DiarizationDER::compute(ref, hyp, 0.5, collar), expected);
    EXPECT_THROW(DiarizationDER::compute({}, {}, 0), std::invalid_argument);
    const std::vector endless{DERSpeakerSegment{"A", 0, INFINITY}};
    EXPECT_THROW(DiarizationDER::compute(endless, {}), std::invalid_argument);
}
