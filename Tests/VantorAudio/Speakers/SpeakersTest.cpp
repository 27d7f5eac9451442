#include "Platform/Json/Json.h"
#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Speakers/SpeakerManager.h"
#include "VantorAudio/Speakers/SpeakerUtilities.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using namespace SpeakerUtilities;
using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;

namespace {

/// Returns an embedding of 256 values with this beginning.
std::vector<float> voice(std::vector<float> beginning) {
    beginning.resize(SpeakerManager::embeddingSize);
    return beginning;
}

SpeakerManager manager() { return {0.65f, 0.45f, 1, 2}; }

RawEmbedding raw(int time) { return {std::to_string(time), {1, 0}, {double(time)}}; }

std::vector<RawEmbedding> raws(int first, int count) {
    std::vector<RawEmbedding> list;
    for (int i = 0; i < count; ++i) list.push_back(raw(first + i));
    return list;
}

} // namespace

TEST(Speaker, LearnsFromSpeechButNotFromSilence) {
    Speaker speaker("7", {}, {2, 0});
    EXPECT_EQ(speaker.name, "7");
    speaker.updateMainEmbedding(3, {0.05f, 0.05f}, "quiet", 0.9f);
    EXPECT_EQ(speaker.updateCount, 1);
    EXPECT_EQ(speaker.duration, 0);
    speaker.updateMainEmbedding(3, {0, 4}, "a", 0.9f);
    speaker.updateMainEmbedding(1, {4, 0}, "b", 0.9f);
    speaker.updateMainEmbedding(1, {INFINITY, 0}, "broken", 0.9f);
    // The mean of both and of the previously known voice, then moved by a tenth towards the newest one.
    const float x = 0.9f * 2 / std::sqrt(5.0f) + 0.1f, y = 0.9f / std::sqrt(5.0f), length = std::hypot(x, y);
    EXPECT_THAT(speaker.currentEmbedding,
                ElementsAre(FloatNear(x / length, 1e-6f), FloatNear(y / length, 1e-6f)));
    EXPECT_EQ(speaker.duration, 4);
    EXPECT_EQ(speaker.updateCount, 3);

    EXPECT_TRUE(speaker.removeRawEmbedding("a"));
    EXPECT_FALSE(speaker.removeRawEmbedding("a"));
    EXPECT_THAT(speaker.currentEmbedding, ElementsAre(1, 0));
    for (int i = 0; i < 60; ++i) speaker.addRawEmbedding(raw(i));
    EXPECT_EQ(speaker.rawEmbeddings.size(), 50u);
    EXPECT_EQ(speaker.rawEmbeddings.back().segmentId, "59");
}

TEST(Speaker, AMergeKeepsTheNewestEmbeddings) {
    for (const int count : {20, 30}) {
        Speaker speaker("1", {}, {1, 0}), other("2", "Anna", {1, 0}, 5);
        speaker.rawEmbeddings = raws(0, count);
        other.rawEmbeddings = raws(100, count);
        speaker.mergeWith(other, other.name);
        EXPECT_EQ(speaker.name, "Anna");
        EXPECT_EQ(speaker.updateCount, 2);
        EXPECT_EQ(speaker.rawEmbeddings.size(), std::size_t(count == 20 ? 40 : 50));
        EXPECT_EQ(speaker.rawEmbeddings[0].segmentId, count == 20 ? "0" : "129");
        EXPECT_EQ(speaker.rawEmbeddings.back().segmentId, count == 20 ? "119" : "10");
    }
}

TEST(Speaker, AMergeKeepsTheCurrentEmbedding) {
    Speaker speaker("1", "Anna", {1, 0}), other("2", {}, {0, 1});
    other.rawEmbeddings = {{"a", {0, 1}, {1}}};
    speaker.mergeWith(other);
    EXPECT_THAT(speaker.currentEmbedding,
                testing::Pointwise(FloatNear(1e-6f), {std::sqrt(0.5f), std::sqrt(0.5f)}));
}

TEST(Speaker, SurvivesAJsonRoundTrip) {
    Speaker speaker("guest", "Anna", {1, 0}, 2.5f, platform::Date{10.25}, platform::Date{20}, true);
    speaker.currentEmbedding = {3, 4};
    speaker.rawEmbeddings = raws(0, 60);
    speaker.rawEmbeddings[0].embedding = {7, 7};
    speaker.updateCount = 9;
    platform::Json json = platform::Json::parse(speaker.toJson().write());
    const Speaker read = Speaker::fromJson(json);
    EXPECT_EQ(read.toJson(), speaker.toJson());
    EXPECT_EQ(read.rawEmbeddings, speaker.rawEmbeddings);
    EXPECT_THAT(read.currentEmbedding, ElementsAre(3, 4));
    std::erase_if(*json.object(), [](const auto& member) { return member.first == "updateCount"; });
    EXPECT_THROW(Speaker::fromJson(json), platform::JsonError);
}

TEST(SendableSpeaker, DerivesItsNumberFromTheId) {
    const auto number = [](const char* id) { return SendableSpeaker::of(Speaker(id, "", {})).id; };
    EXPECT_EQ(number("+7"), 7);
    EXPECT_EQ(number("-3"), -3);
    EXPECT_GE(number("speaker_7"), 0);
    EXPECT_GE(number("+"), 0);
    EXPECT_EQ(SendableSpeaker::of(Speaker("7", "", {})).label(), "Speaker #7");
}

TEST(SpeakerUtilities, ComparesEmbeddings) {
    const struct {
        std::vector<float> a, b;
        float distance;
    } cases[] = {{{1, 0}, {1, 0}, 0},         {{1, 0}, {0, 3}, 1}, {{2, 0}, {-3, 0}, 2},
                 {{1, 0}, {1}, INFINITY},     {{}, {}, INFINITY},  {{0, 0}, {1, 0}, INFINITY},
                 {{NAN, 0}, {1, 0}, INFINITY}};
    for (const auto& [a, b, distance] : cases) EXPECT_FLOAT_EQ(cosineDistance(a, b), distance);

    const struct {
        float distance, duration;
        bool shouldAssign, shouldUpdate;
        const char* reason;
    } decisions[] = {{0.1f, 2, true, false, "Very high confidence match"},
                     {0.4f, 5, true, true, "Sufficient confidence and duration"},
                     {0.5f, 5, true, false, "Sufficient confidence and duration"},
                     {0.5f, 1, true, false, "Sufficient confidence and duration"},
                     {0.5f, 0.5f, false, false, "Duration too short"},
                     {0.65f, 10, false, false, "Distance too far"}};
    for (const auto& [distance, duration, shouldAssign, shouldUpdate, reason] : decisions)
        EXPECT_EQ(shouldAssignSpeaker(distance, duration, AssignmentConfig::current()),
                  (AssignmentDecision{shouldAssign, shouldUpdate, 1 - distance, reason}));

    const auto config = AssignmentConfig::current();
    EXPECT_EQ(validateSpeakerCreation("7", {}, 2.5f, {3, 4}, config).reason, "Duration 2.5 < minimum 4.0");
    EXPECT_EQ(createSpeaker("7", {}, 4, {3, 4}, config)->name, "Speaker 7");
    EXPECT_FALSE(createSpeaker("7", {}, 4, {3, INFINITY}, config));
}

TEST(SpeakerUtilities, CalculatesWithIntervals) {
    EXPECT_EQ(merged({{3, 4}, {1, 2}, {2, 3}, {5, 5}}), (Intervals{{1, 4}}));
    EXPECT_EQ(subtract({{0, 10}}, {{2, 3}, {5, 6}}), (Intervals{{0, 2}, {3, 5}, {6, 10}}));
    EXPECT_THAT(
        sharedWeights(std::vector<Intervals>{{{0, 3}}, {{1, 2}}, {{1, 2}}, {}}),
        ElementsAre(FloatNear(7 / 3.0f, 1e-6f), FloatNear(1 / 3.0f, 1e-6f), FloatNear(1 / 3.0f, 1e-6f), 0));
    EXPECT_THAT(sharedWeights(std::vector<Intervals>{{{0, 1}, {1, 2}}}), ElementsAre(2));
}

TEST(SpeakerUtilities, CleanEmbeddingsLeaveOutOverlapAndOutliers) {
    DiarizationResult result;
    const CleanSpeechLimits limits{
        .minChunkCleanSpeech = 1, .minTotalCleanSpeech = 2, .maxDistanceToMedoid = 0.5f, .minConsensus = 0.5};
    EXPECT_THAT(cleanEmbeddingsBySpeaker(result, limits), IsEmpty());
    result.segments = {{"A", {}, 0, 40, 1}, {"B", {}, 30, 50, 1}, {"C", {}, 32, 38, 1}};
    const auto chunk = [](const char* speaker, double start, std::vector<float> embedding) {
        return ChunkEmbedding{speaker, 0, 0, start, start + 10, std::move(embedding), {}};
    };
    result.chunkEmbeddings = {chunk("A", 0, {2, 0}),  chunk("A", 10, {0, 1}), chunk("A", 20, {5, 0}),
                              chunk("A", 30, {0, 9}), // B speaks as well
                              chunk("B", 40, {0, 1}), chunk("C", 30, {0, 1}), chunk("B", 40, {NAN, 1})};
    EXPECT_THAT(cleanEmbeddingsBySpeaker(result, limits),
                ElementsAre(testing::Pair("A", ElementsAre(1, 0)), testing::Pair("B", ElementsAre(0, 1))));
    // If two chunks contradict each other, neither counts.
    result.chunkEmbeddings = {chunk("A", 0, {2, 0}), chunk("A", 10, {0, 1})};
    EXPECT_THAT(cleanEmbeddingsBySpeaker(result, limits), IsEmpty());
}

TEST(SpeakerManager, DistinguishesVoices) {
    SpeakerManager speakers = manager();
    EXPECT_FALSE(speakers.assignSpeaker({1, 0}, 5));
    EXPECT_FALSE(speakers.assignSpeaker(voice({1}), 0.5f));
    EXPECT_FALSE(speakers.assignSpeaker(voice({1, NAN}), 5));
    EXPECT_EQ(speakers.assignSpeaker(voice({1}), 2)->name, "Speaker 1");

    const auto again = speakers.assignSpeaker(voice({0.8f, 0.6f}), 1);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->id(), "1");
    EXPECT_EQ(again->duration, 3);
    EXPECT_EQ(again->updateCount, 2);
    EXPECT_NEAR(again->currentEmbedding[0], 0.93816f, 1e-5f);
    EXPECT_NEAR(again->currentEmbedding[1], 0.34621f, 1e-5f);

    // Close enough to be the same person, too far to learn from.
    const auto distant = speakers.assignSpeaker(voice({0.5f, 0, 0.8660254f}), 1);
    ASSERT_TRUE(distant);
    EXPECT_EQ(distant->duration, 4);
    EXPECT_EQ(distant->updateCount, 2);

    EXPECT_EQ(speakers.assignSpeaker(voice({0, 0, 0, 1}), 1)->id(), "2");
    EXPECT_EQ(speakers.findSpeaker(voice({0, 0, 0, 5}))->first, "2");
    EXPECT_FALSE(speakers.findSpeaker(voice({0, 0, 0, 0, 1})));
    EXPECT_EQ(speakers.findMatchingSpeakers(voice({1, 0, 0, 1}), 0.9f).size(), 2u);
}

TEST(SpeakerManager, ANewSpeakerNeverReplacesAStoredOne) {
    SpeakerManager speakers = manager();
    for (std::size_t i = 0; i < 3; ++i) {
        std::vector<float> embedding = voice({});
        embedding[i] = 1;
        speakers.assignSpeaker(embedding, 2);
    }
    speakers.initializeKnownSpeakers({Speaker("guest", "Anna", voice({0, 0, 0, 1})), Speaker("9", {}, {1})},
                                     SpeakerInitializationMode::skip, true);
    EXPECT_EQ(speakers.assignSpeaker(voice({0, 0, 0, 0, 1}), 2)->id(), "4");
    EXPECT_THAT(speakers.speakerIds(), ElementsAre("1", "2", "3", "4", "guest"));
    speakers.upsertSpeaker(Speaker("9223372036854775807", {}, voice({0, 0, 0, 0, 0, 1})));
    EXPECT_EQ(speakers.assignSpeaker(voice({0, 0, 0, 0, 0, 0, 1}), 2)->id(), "5");

    // Nor does it reuse the number of a removed speaker.
    speakers.removeSpeaker("5");
    speakers.initializeKnownSpeakers({Speaker("2", "Ben", voice({0, 1})), Speaker("8", {}, voice({NAN}))},
                                     SpeakerInitializationMode::overwrite, true);
    EXPECT_FALSE(speakers.hasSpeaker("8"));
    speakers.upsertSpeaker(Speaker("8", {}, voice({NAN})));
    EXPECT_FALSE(speakers.hasSpeaker("8"));
    EXPECT_EQ(speakers.assignSpeaker(voice({0, 0, 0, 0, 0, 0, 1}), 2)->id(), "6");
}

TEST(SpeakerManager, RecognisesANamedSpeakerAgain) {
    SpeakerManager speakers = manager();
    speakers.assignSpeaker(voice({1}), 2);
    Speaker speaker = speakers.getSpeaker("1").value();
    speaker.name = "Anna";
    speakers.upsertSpeaker(speaker);
    const auto again = speakers.assignSpeaker(voice({0.8f, 0.6f}), 1);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->name, "Anna");
    EXPECT_EQ(again->duration, 3);
    EXPECT_EQ(again->rawEmbeddings.size(), 2u);
    speakers.upsertSpeaker(speakers.getAllSpeakers().at("1"));
    EXPECT_EQ(speakers.getSpeaker("1")->toJson(), again->toJson());
}

TEST(SpeakerManager, KeepsPermanentSpeakers) {
    const auto start = [] {
        SpeakerManager speakers = manager();
        speakers.upsertSpeaker(Speaker("5", "Anna", voice({1}), 0, {}, {}, true));
        speakers.upsertSpeaker(Speaker("7", "Ben", voice({1, 0.1f})));
        return speakers;
    };
    SpeakerManager speakers = start();
    EXPECT_THAT(speakers.findMergeablePairs(), ElementsAre(SpeakerManager::MergeablePair{"7", "5"}));
    speakers.removeSpeaker("5");
    speakers.removeSpeakersInactiveFor(-100);
    EXPECT_THAT(speakers.speakerIds(), ElementsAre("5"));
    speakers = start();
    speakers.reset(true);
    EXPECT_EQ(speakers.assignSpeaker(voice({0, 1}), 2)->id(), "6");

    using Mode = SpeakerInitializationMode;
    const struct {
        Mode mode;
        bool preserves;
        const char* anna; // afterwards
        const char* ben;
    } cases[] = {{Mode::skip, false, "Anna", "Ben"},
                 {Mode::merge, true, "Anna", "new"},
                 {Mode::merge, false, "new", "new"},
                 {Mode::overwrite, true, "Anna", "new"},
                 {Mode::reset, true, "Anna", "new"}};
    for (const auto& [mode, preserves, anna, ben] : cases) {
        speakers = start();
        speakers.initializeKnownSpeakers({Speaker("5", "new", voice({1})), Speaker("7", "new", voice({1}))},
                                         mode, preserves);
        EXPECT_EQ(speakers.getSpeaker("5")->name, anna);
        EXPECT_EQ(speakers.getSpeaker("7")->name, ben);
    }

    speakers = start();
    speakers.mergeSpeaker("5", "7");
    speakers.mergeSpeaker("7", "7");
    EXPECT_EQ(speakers.speakerCount(), 2u);
    speakers.mergeSpeaker("7", "5", "Anna Maria");
    EXPECT_THAT(speakers.speakerIds(), ElementsAre("5"));
    EXPECT_EQ(speakers.getSpeaker("5")->name, "Anna Maria");
}

TEST(SpeakerManager, MovesSegmentsBetweenSpeakers) {
    SpeakerManager speakers = manager();
    Speaker a("a", {}, {}), b("b", {}, {});
    a.rawEmbeddings = raws(0, 2);
    a.updateCount = 30;
    b.updateCount = 10;
    speakers.upsertSpeaker(a);
    speakers.upsertSpeaker(b);
    EXPECT_FALSE(speakers.reassignSegment("2", "a", "b"));
    EXPECT_FALSE(speakers.reassignSegment("0", "a", "c"));
    EXPECT_TRUE(speakers.reassignSegment("0", "a", "a"));
    EXPECT_EQ(speakers.getSpeaker("a")->rawEmbeddings.size(), 2u);
    EXPECT_TRUE(speakers.reassignSegment("0", "a", "b"));
    EXPECT_THAT(speakers.getSpeaker("b")->rawEmbeddings, ElementsAre(raw(0)));
    EXPECT_EQ(speakers.getGlobalSpeakerStats(), (SpeakerManager::Stats{2, 0, 1, 2}));
}
