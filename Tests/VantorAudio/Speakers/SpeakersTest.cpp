#include "Platform/Json/Json.h"
#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Speakers/SpeakerManager.h"
#include "VantorAudio/Speakers/SpeakerUtilities.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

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

/// Returns an embedding of 256 values. Two persons with different numbers have entirely different voices.
std::vector<float> person(std::size_t number) {
    std::vector<float> embedding = voice({});
    embedding[number] = 1;
    return embedding;
}

/// Returns an embedding of two values: the tip of an arrow, whose direction stands for the voice.
std::vector<float> arrow(double degrees, double length = 1) {
    const double radians = degrees * std::numbers::pi / 180;
    return {float(length * std::cos(radians)), float(length * std::sin(radians))};
}
auto pointsTo(double degrees) { return testing::Pointwise(FloatNear(1e-6f), arrow(degrees)); }

SpeakerManager manager() {
    return {/*speakerThreshold=*/0.65f, /*embeddingThreshold=*/0.45f, /*minSpeechDuration=*/1,
            /*minEmbeddingUpdateDuration=*/2};
}

/// Returns the embedding of a segment of speech. The segment's time serves as its id, too.
RawEmbedding embeddingFrom(int time) { return {std::to_string(time), {1, 0}, {double(time)}}; }

/// Returns embeddings from consecutive times.
std::vector<RawEmbedding> embeddingsFrom(int firstTime, int count) {
    std::vector<RawEmbedding> list;
    for (int i = 0; i < count; ++i) list.push_back(embeddingFrom(firstTime + i));
    return list;
}

TEST(Speaker, LearnsFromSpeechButNotFromSilence) {
    Speaker speaker("7", {}, arrow(0, /*length=*/2));
    EXPECT_EQ(speaker.name, "7");
    const auto hear = [&](float seconds, const std::vector<float>& embedding, const char* segmentId) {
        speaker.updateMainEmbedding(seconds, embedding, segmentId, /*alpha=*/0.5f);
    };
    hear(3, arrow(45, /*length=*/0.07), "quiet"); // such a short embedding means silence
    EXPECT_EQ(speaker.updateCount, 1);
    EXPECT_EQ(speaker.duration, 0);
    hear(3, arrow(60, 4), "a");
    hear(1, arrow(120, 4), "b");
    hear(1, {INFINITY, 0}, "broken");
    EXPECT_THAT(speaker.currentEmbedding, pointsTo(90))
        << "halfway from 60, the mean of 0, 60 and 120, to the newest";
    EXPECT_EQ(speaker.duration, 3 + 1);
    EXPECT_EQ(speaker.updateCount, 3);

    EXPECT_TRUE(speaker.removeRawEmbedding("b"));
    EXPECT_FALSE(speaker.removeRawEmbedding("b"));
    EXPECT_THAT(speaker.currentEmbedding, pointsTo(30)) << "the mean of the other two";
}

TEST(Speaker, KeepsTheNewestEmbeddings) {
    Speaker speaker("7", {}, {1, 0});
    for (int i = 0; i < 60; ++i) speaker.addRawEmbedding(embeddingFrom(i));
    EXPECT_EQ(speaker.rawEmbeddings.size(), Speaker::maxRawEmbeddings);
    EXPECT_EQ(speaker.rawEmbeddings.back(), embeddingFrom(59));
}

TEST(Speaker, AMergeKeepsTheNewestEmbeddings) {
    const auto merge = [](int embeddingsOfEach) {
        Speaker speaker("1", {}, {1, 0}), other("2", "Anna", {1, 0}, /*duration=*/5);
        speaker.rawEmbeddings = embeddingsFrom(0, embeddingsOfEach);
        other.rawEmbeddings = embeddingsFrom(100, embeddingsOfEach);
        speaker.mergeWith(other, other.name);
        EXPECT_EQ(speaker.name, "Anna");
        EXPECT_EQ(speaker.updateCount, 1 + 1);
        return speaker.rawEmbeddings;
    };
    const auto all = merge(20);
    EXPECT_EQ(all.size(), 20 + 20u);
    EXPECT_EQ(all.front(), embeddingFrom(0));
    EXPECT_EQ(all.back(), embeddingFrom(119));
    // There is room for 50. To drop the oldest ten, 0 to 9, the list is sorted, newest first.
    const auto newest = merge(30);
    EXPECT_EQ(newest.size(), 50u);
    EXPECT_EQ(newest.front(), embeddingFrom(129));
    EXPECT_EQ(newest.back(), embeddingFrom(10));
}

TEST(Speaker, AMergeIncludesASpeakerWithoutHistory) {
    Speaker speaker("1", "Anna", arrow(0)), other("2", {}, arrow(90));
    other.rawEmbeddings = {{"a", arrow(90), {1}}};
    speaker.mergeWith(other);
    EXPECT_THAT(speaker.currentEmbedding, pointsTo(45));
}

TEST(Speaker, SurvivesAJsonRoundTrip) {
    Speaker speaker("guest", "Anna", {1, 0}, 2.5f, platform::Date{10.25}, platform::Date{20},
                    /*isPermanent=*/true);
    // Reading neither scales embeddings to unit length nor drops those above the limit of 50.
    speaker.currentEmbedding = {3, 4};
    speaker.rawEmbeddings = embeddingsFrom(0, 60);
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

/// A SendableSpeaker is a summary of a speaker, for other parts of a program. Its id is a number.
TEST(SendableSpeaker, DerivesItsNumberFromTheId) {
    const auto number = [](const char* id) { return SendableSpeaker::of(Speaker(id, "", {})).id; };
    EXPECT_EQ(number("+7"), 7);
    EXPECT_EQ(number("-3"), -3);
    // For any other id, the number is a hash, which is never negative.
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
}

TEST(SpeakerUtilities, DistanceAndDurationDecideWhoseSpeechItIs) {
    const struct {
        float distance, seconds;
        bool shouldAssign, shouldUpdate; // belongs to the speaker, and changes their embedding
        const char* reason;
    } cases[] = {{0.1f, 2, true, false, "Very high confidence match"}, // but too short to learn from
                 {0.4f, 5, true, true, "Sufficient confidence and duration"},
                 {0.5f, 5, true, false, "Sufficient confidence and duration"}, // too different to learn from
                 {0.5f, 1, true, false, "Sufficient confidence and duration"},
                 {0.5f, 0.5f, false, false, "Duration too short"},
                 {0.65f, 10, false, false, "Distance too far"}};
    for (const auto& [distance, seconds, shouldAssign, shouldUpdate, reason] : cases)
        EXPECT_EQ(shouldAssignSpeaker(distance, seconds, AssignmentConfig::current()),
                  (AssignmentDecision{shouldAssign, shouldUpdate, 1 - distance, reason}));
}

TEST(SpeakerUtilities, ANewSpeakerNeedsFourSecondsOfSpeech) {
    const auto config = AssignmentConfig::current();
    EXPECT_EQ(validateSpeakerCreation("7", {}, 2.5f, {3, 4}, config).reason, "Duration 2.5 < minimum 4.0");
    EXPECT_EQ(createSpeaker("7", {}, 4, {3, 4}, config)->name, "Speaker 7");
    EXPECT_FALSE(createSpeaker("7", {}, 4, {3, INFINITY}, config));
}

TEST(SpeakerUtilities, CalculatesWithIntervals) {
    EXPECT_EQ(merged({{3, 4}, {1, 2}, {2, 3}, {5, 5}}), (Intervals{{1, 4}}));
    EXPECT_EQ(subtract({{0, 10}}, {{2, 3}, {5, 6}}), (Intervals{{0, 2}, {3, 5}, {6, 10}}));
}

TEST(SpeakerUtilities, SpeakersShareTheTimeInWhichTheyTalkAtOnce) {
    const std::vector<Intervals> speakers{{{0, 3}}, {{1, 2}}, {{1, 2}}, {}}; // three talk from 1 s to 2 s
    const auto third = FloatNear(1 / 3.0f, 1e-6f), twoAndAThird = FloatNear(2 + 1 / 3.0f, 1e-6f);
    EXPECT_THAT(sharedWeights(speakers), ElementsAre(twoAndAThird, third, third, 0));
    EXPECT_THAT(sharedWeights(std::vector<Intervals>{{{0, 1}, {1, 2}}}), ElementsAre(2));
}

TEST(SpeakerUtilities, CleanEmbeddingsLeaveOutOverlapAndOutliers) {
    DiarizationResult result;
    const CleanSpeechLimits limits{
        .minChunkCleanSpeech = 1, .minTotalCleanSpeech = 2, .maxDistanceToMedoid = 0.5f, .minConsensus = 0.5};
    EXPECT_THAT(cleanEmbeddingsBySpeaker(result, limits), IsEmpty());
    // A talks from 0 to 40 s, B from 30 to 50 s, and C from 32 to 38 s, so never alone.
    result.segments = {{"A", {}, 0, 40, 1}, {"B", {}, 30, 50, 1}, {"C", {}, 32, 38, 1}};
    const auto chunk = [](const char* speaker, double start, std::vector<float> embedding) {
        return ChunkEmbedding{speaker, 0, 0, start, start + 10, std::move(embedding), {}};
    };
    result.chunkEmbeddings = {
        chunk("A", 0, {2, 0}),    // alone
        chunk("A", 10, {0, 1}),   // alone, but unlike the chunks before and after it
        chunk("A", 20, {5, 0}),   // alone
        chunk("A", 30, {0, 9}),   // B talks as well
        chunk("C", 30, {0, 1}),   // A and B talk as well
        chunk("B", 40, {0, 1}),   // alone
        chunk("B", 40, {NAN, 1}), // broken
    };
    EXPECT_THAT(cleanEmbeddingsBySpeaker(result, limits),
                ElementsAre(testing::Pair("A", ElementsAre(1, 0)), testing::Pair("B", ElementsAre(0, 1))));
    // If two chunks contradict each other, neither counts.
    result.chunkEmbeddings = {chunk("A", 0, {2, 0}), chunk("A", 10, {0, 1})};
    EXPECT_THAT(cleanEmbeddingsBySpeaker(result, limits), IsEmpty());
}

TEST(SpeakerManager, ANewSpeakerNeedsAnEmbeddingAndASecondOfSpeech) {
    SpeakerManager speakers = manager();
    EXPECT_FALSE(speakers.assignSpeaker({1, 0}, 5)) << "an embedding has 256 values";
    EXPECT_FALSE(speakers.assignSpeaker(voice({1, NAN}), 5));
    EXPECT_FALSE(speakers.assignSpeaker(voice({1}), 0.5f)) << "too short";
    EXPECT_EQ(speakers.assignSpeaker(voice({1}), 2)->name, "Speaker 1");
}

TEST(SpeakerManager, LearnsOnlyFromVerySimilarVoices) {
    SpeakerManager speakers = manager();
    speakers.assignSpeaker(voice({1}), 2);
    const std::vector<float> newer{0.8f, 0.6f};
    const auto again = speakers.assignSpeaker(voice(newer), 1);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->id(), "1");
    EXPECT_EQ(again->duration, 2 + 1);
    EXPECT_EQ(again->updateCount, 2);
    // The mean of both embeddings, moved by a tenth towards the newer one. All have unit length.
    using VDSPOperations::l2Normalize;
    const auto mean = l2Normalize({1 + newer[0], newer[1]});
    const auto moved = l2Normalize({0.9f * mean[0] + 0.1f * newer[0], 0.9f * mean[1] + 0.1f * newer[1]});
    EXPECT_NEAR(again->currentEmbedding[0], moved[0], 1e-5f);
    EXPECT_NEAR(again->currentEmbedding[1], moved[1], 1e-5f);

    // With a distance of 0.58, this still counts as the same person, but isn't learned from.
    const auto distant = speakers.assignSpeaker(voice({1, 0, 2}), 1);
    ASSERT_TRUE(distant);
    EXPECT_EQ(distant->duration, 2 + 1 + 1);
    EXPECT_EQ(distant->updateCount, 2);
}

TEST(SpeakerManager, FindsSpeakersByTheirVoices) {
    SpeakerManager speakers = manager();
    speakers.assignSpeaker(person(0), 2);
    EXPECT_EQ(speakers.assignSpeaker(person(3), 1)->id(), "2");
    EXPECT_EQ(speakers.findSpeaker(voice({0, 0, 0, 5}))->first, "2") << "only the direction counts";
    EXPECT_FALSE(speakers.findSpeaker(person(4)));
    EXPECT_EQ(speakers.findMatchingSpeakers(voice({1, 0, 0, 1}), 0.9f).size(), 2u);
}

TEST(SpeakerManager, NewSpeakersGetNewNumbers) {
    SpeakerManager speakers = manager();
    const auto hear = [&](std::size_t number) { // returns the speaker's id
        return speakers.assignSpeaker(person(number), /*speechDuration=*/2)->id();
    };
    for (std::size_t i = 0; i < 3; ++i) hear(i);
    speakers.initializeKnownSpeakers({Speaker("guest", "Anna", person(3))}, SpeakerInitializationMode::skip,
                                     /*preserveIfPermanent=*/true);
    EXPECT_EQ(hear(/*number=*/4), "4") << "the ids 1 to 3 are taken";
    EXPECT_THAT(speakers.speakerIds(), ElementsAre("1", "2", "3", "4", "guest"));
    speakers.upsertSpeaker(Speaker("9223372036854775807", {}, person(5))); // no number comes after this one
    EXPECT_EQ(hear(6), "5");

    // Removing a speaker and loading another one must not lower the next number.
    speakers.removeSpeaker("5");
    speakers.initializeKnownSpeakers({Speaker("2", "Ben", person(1))}, SpeakerInitializationMode::overwrite,
                                     /*preserveIfPermanent=*/true);
    EXPECT_EQ(hear(6), "6") << "5 has been used before";
}

TEST(SpeakerManager, IgnoresSpeakersWithUnusableEmbeddings) {
    SpeakerManager speakers = manager();
    const Speaker tooShort("9", {}, {1}), notANumber("8", {}, voice({NAN}));
    speakers.initializeKnownSpeakers({tooShort}, SpeakerInitializationMode::skip,
                                     /*preserveIfPermanent=*/true);
    speakers.initializeKnownSpeakers({notANumber}, SpeakerInitializationMode::overwrite,
                                     /*preserveIfPermanent=*/true);
    EXPECT_THAT(speakers.speakerIds(), IsEmpty());
    speakers.upsertSpeaker(notANumber);
    EXPECT_THAT(speakers.speakerIds(), IsEmpty());
    EXPECT_EQ(speakers.assignSpeaker(person(0), 2)->id(), "1") << "the ids 8 and 9 were ignored, too";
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
    EXPECT_EQ(speakers.getSpeaker("1")->toJson(), again->toJson()) << "stored unchanged";
}

/// Returns two speakers who sound nearly the same. Anna is permanent, and Ben isn't.
SpeakerManager annaAndBen() {
    SpeakerManager speakers = manager();
    Speaker anna("5", "Anna", voice({1}));
    anna.isPermanent = true;
    speakers.upsertSpeaker(anna);
    speakers.upsertSpeaker(Speaker("7", "Ben", voice({1, 0.1f})));
    return speakers;
}

TEST(SpeakerManager, KeepsPermanentSpeakers) {
    SpeakerManager speakers = annaAndBen();
    speakers.removeSpeaker("5");
    speakers.removeSpeakersInactiveFor(-100); // a negative time, so everybody counts as inactive
    EXPECT_THAT(speakers.speakerIds(), ElementsAre("5"));
    speakers = annaAndBen();
    speakers.reset(/*keepIfPermanent=*/true);
    EXPECT_EQ(speakers.assignSpeaker(person(1), 2)->id(), "6") << "the next number after Anna's";
}

TEST(SpeakerManager, ReplacesPermanentSpeakersOnlyOnRequest) {
    using Mode = SpeakerInitializationMode;
    const struct {
        Mode mode;
        bool preserveIfPermanent;
        const char *nameOf5, *nameOf7; // after new speakers with the ids of Anna (5) and Ben (7) were added
    } cases[] = {{Mode::skip, false, "Anna", "Ben"},
                 {Mode::merge, true, "Anna", "new"},
                 {Mode::merge, false, "new", "new"},
                 {Mode::overwrite, true, "Anna", "new"},
                 {Mode::reset, true, "Anna", "new"}};
    for (const auto& [mode, preserveIfPermanent, nameOf5, nameOf7] : cases) {
        SpeakerManager speakers = annaAndBen();
        speakers.initializeKnownSpeakers({Speaker("5", "new", voice({1})), Speaker("7", "new", voice({1}))},
                                         mode, preserveIfPermanent);
        EXPECT_EQ(speakers.getSpeaker("5")->name, nameOf5);
        EXPECT_EQ(speakers.getSpeaker("7")->name, nameOf7);
    }
}

TEST(SpeakerManager, MergesOtherSpeakersIntoPermanentOnes) {
    SpeakerManager speakers = annaAndBen();
    EXPECT_THAT(speakers.findMergeablePairs(), ElementsAre(SpeakerManager::MergeablePair{"7", "5"}));
    speakers.mergeSpeaker(/*source=*/"5", /*destination=*/"7"); // is refused, because Anna (5) is permanent
    speakers.mergeSpeaker("7", "7");
    EXPECT_EQ(speakers.speakerCount(), 2u);
    speakers.mergeSpeaker("7", "5", "Anna Maria");
    EXPECT_THAT(speakers.speakerIds(), ElementsAre("5"));
    EXPECT_EQ(speakers.getSpeaker("5")->name, "Anna Maria");
}

TEST(SpeakerManager, MovesSegmentsBetweenSpeakers) {
    SpeakerManager speakers = manager();
    Speaker a("a", {}, {}), b("b", {}, {});
    a.rawEmbeddings = embeddingsFrom(0, 2);
    a.updateCount = b.updateCount = 20; // ten are enough for full confidence
    speakers.upsertSpeaker(a);
    speakers.upsertSpeaker(b);
    EXPECT_FALSE(speakers.reassignSegment("2", "a", "b")) << "there is no such segment";
    EXPECT_FALSE(speakers.reassignSegment("0", "a", "c")) << "there is no such speaker";
    EXPECT_TRUE(speakers.reassignSegment("0", "a", "a"));
    EXPECT_EQ(speakers.getSpeaker("a")->rawEmbeddings.size(), 2u);
    EXPECT_TRUE(speakers.reassignSegment("0", "a", "b"));
    EXPECT_THAT(speakers.getSpeaker("b")->rawEmbeddings, ElementsAre(embeddingFrom(0)));
    EXPECT_EQ(speakers.getGlobalSpeakerStats(),
              (SpeakerManager::Stats{.totalSpeakers = 2, .averageConfidence = 1, .speakersWithHistory = 2}));
}

} // namespace
