#include "LavenaTranscription/TranscriptionPipeline.h"

#include "LavenaAudio/AudioFileReader.h"
#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaCore/Storage/Database.h"
#include "Tests/LavenaTranscription/ScriptedMeeting.h"
#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

class TranscriptionPipelineTests : public testing::Test {
protected:
    std::unique_ptr<TranscriptionPipeline>
    pipeline(ScriptedTranscriber::Script script, bool echoSuppression = false,
             std::shared_ptr<SpeakerAudioBuffer> speakerAudio = nullptr) {
        auto made = std::make_unique<TranscriptionPipeline>(
            database.store, database.meetingId, startedAt,
            std::make_shared<ScriptedTranscriber>(std::move(script)),
            HallucinationFilter(HallucinationFilter::defaultPhrases()), echoSuppression,
            std::move(speakerAudio));
        made->onError = [this](const std::exception_ptr&) { ++errors; };
        made->onBacklogChange = [this](std::int64_t now) { backlog = now; };
        return made;
    }
    /// Returns the stored segments, as in "others: loud".
    std::vector<std::string> stored() const {
        std::vector<std::string> texts;
        for (const Segment& segment : database.store->segments(database.meetingId))
            texts.push_back(std::string(rawValue(segment.speaker)) + ": " + segment.text);
        return texts;
    }

    MeetingDatabase database;
    platform::Date startedAt = database.startedAt;
    std::atomic<int> errors = 0;
    std::atomic<std::int64_t> backlog = -1;
};

/// "loud" or "quiet"; a whisper can't be recognised.
RecognisedSpeech loudness(std::span<const float> samples) {
    const float loudest = *std::ranges::max_element(samples);
    if (loudest < 0.05f) throw platform::Error("too quiet");
    return {loudest > 0.5f ? "loud" : "quiet", {}};
}

TEST_F(TranscriptionPipelineTests, ContinuesAfterAnUnrecognisedUtterance) {
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const auto meeting = pipeline(loudness);
    std::vector<std::string> heard;
    meeting->onSegment = [&](const Segment& segment) { heard.push_back(segment.text); };
    meeting->start({source});
    for (const float level : {0.9f, 0.02f, 0.1f}) source->speak(level);
    source->deliver(std::vector<float>(16'000, 0.8f)); // cut off by the end of the meeting
    meeting->stop();
    EXPECT_TRUE(source->stopped);
    meeting->drain();
    EXPECT_THAT(stored(), ElementsAre("others: loud", "others: quiet", "others: loud"));
    EXPECT_THAT(heard, ElementsAre("loud", "quiet", "loud"));
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(backlog, 0);

    // The sound comes faster than real time, so times are positions in the recording.
    const auto segments = database.store->segments(database.meetingId);
    EXPECT_DOUBLE_EQ(segments[1].start, 4.8 - 0.2);
    EXPECT_DOUBLE_EQ(segments[1].end, 6 + 0.72);
    EXPECT_DOUBLE_EQ(segments[2].end, 8.2);
}

TEST_F(TranscriptionPipelineTests, KeepsTheOthersSoundAndTheTimesOfTheirWords) {
    const auto speakerAudio = std::make_shared<SpeakerAudioBuffer>(60);
    const auto others = std::make_shared<ManualSource>(Speaker::others);
    const auto me = std::make_shared<ManualSource>(Speaker::me);
    const auto meeting = pipeline(
        [](std::span<const float> samples) {
            RecognisedSpeech speech = loudness(samples);
            if (*std::ranges::max_element(samples) > 0.2f) speech.words = {{" " + speech.text, 0.2, 1.2}};
            return speech;
        },
        true, speakerAudio);
    meeting->start({me, others});
    others->speak(0.9f);
    others->speak(0.9f);
    others->speak(0.1f);
    me->speak(0.4f);
    meeting->stop();
    meeting->drain();

    const MeetingSpeakers speakers = database.store->speakers(database.meetingId);
    const auto segments = database.store->segments(database.meetingId);
    ASSERT_THAT(segments, SizeIs(4));
    ASSERT_THAT(speakers.words, SizeIs(2)) << "not the user's, nor where the recogniser has none";
    EXPECT_THAT(speakers.words.at(segments[1].id), ElementsAre(TimedWord{" loud", 2.2 + 0.2, 2.2 + 1.2}));
    EXPECT_EQ(speakerAudio->storedSamples(), 6 * 19'200);
    EXPECT_GT(speakerAudio->snapshot()->floats()[2 * 19'200], 0.8f);
}

TEST_F(TranscriptionPipelineTests, MissingBeginningCountsAsSilence) {
    TranscriptionPipeline meeting(database.store, database.meetingId, platform::Date::now() - 100,
                                  std::make_shared<ScriptedTranscriber>(loudness), HallucinationFilter({}),
                                  false);
    const auto source = std::make_shared<ManualSource>(Speaker::me);
    meeting.start({source});
    source->speak();
    source->speak();
    meeting.stop();
    meeting.drain();
    const auto segments = database.store->segments(database.meetingId);
    ASSERT_THAT(segments, SizeIs(2));
    EXPECT_GE(segments[0].start, 99.5);
    EXPECT_LT(segments[0].start, 130) << "on a machine that stands still";
    EXPECT_NEAR(segments[1].start - segments[0].start, 2.2, 0.04);
}

TEST_F(TranscriptionPipelineTests, TranscribesAQuietUserButNotTheirHeadphones) {
    auto sentence = AudioFileReader::samples(test::resources() / "speech-mini/speech/en-report.wav");
    sentence.resize(4 * 16'000);
    std::vector<float> quiet = sentence, silence(sentence.size());
    for (float& sample : quiet) sample *= 0.03f;
    const auto heard = [&](const std::vector<float>& saidByOthers, bool isFirst = true) {
        const auto me = std::make_shared<ManualSource>(Speaker::me);
        const auto others = std::make_shared<ManualSource>(Speaker::others);
        std::atomic<int> mine = 0;
        const auto meeting = pipeline([](std::span<const float>) { return RecognisedSpeech{"yes", {}}; });
        meeting->onSegment = [&](const Segment& segment) { mine += segment.speaker == Speaker::me; };
        meeting->start({me, others});
        if (!isFirst) {
            me->deliver(sentence);
            me->onSamples({.samples = {}, .isFirstFromDevice = true});
        }
        for (int sentences = 0; sentences < 4; ++sentences)
            for (std::size_t at = 0; at < quiet.size(); at += 1600) {
                me->deliver(std::span(quiet).subspan(at, 1600));
                others->deliver(std::span(saidByOthers).subspan(at, 1600));
            }
        meeting->stop();
        meeting->drain();
        return mine.load();
    };
    EXPECT_EQ(heard(silence), 4) << "also the one that shows how quiet he is";
    EXPECT_EQ(heard(silence, false), 1 + 4) << "after another microphone";
    EXPECT_EQ(heard(sentence), 0);
}

TEST_F(TranscriptionPipelineTests, PlacesLateSoundByItsTimestamp) {
    TranscriptionPipeline meeting(database.store, database.meetingId, platform::Date::now() - 100,
                                  std::make_shared<ScriptedTranscriber>(loudness), HallucinationFilter({}),
                                  false);
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    meeting.start({source});
    const double begun = platform::clocks::steadySeconds() - 100;
    // All of it arrives now. 10 s were never recorded.
    for (const double time : {50.0, 52.4, 64.8, 67.2}) source->speak(0.1f, begun + time);
    meeting.stop();
    meeting.drain();
    std::vector<double> starts;
    for (const Segment& segment : database.store->segments(database.meetingId))
        starts.push_back(segment.start + 0.2);
    EXPECT_THAT(starts, testing::Pointwise(testing::DoubleNear(0.25), {50.2, 52.4, 65.0, 67.2}));
}

/// Otherwise a recording would never end with its call.
TEST_F(TranscriptionPipelineTests, SideWithoutSoundCountsAsSilent) {
    const auto meeting = pipeline(loudness);
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    meeting->start({source});
    source->speak();
    const double silent = meeting->silentSeconds(Speaker::others);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_GT(meeting->silentSeconds(Speaker::others), silent + 0.1);
}

TEST_F(TranscriptionPipelineTests, DropsTheEchoOfTheOthers) {
    const auto others = std::make_shared<ManualSource>(Speaker::others);
    const auto me = std::make_shared<ManualSource>(Speaker::me);
    std::atomic<int> recognised = 0;
    const auto meeting = pipeline(
        [&](std::span<const float> samples) {
            ++recognised;
            return loudness(samples);
        },
        true);
    std::atomic<std::int64_t> suppressed = 0;
    meeting->onEchoSuppressed = [&](std::int64_t count) { suppressed = count; };
    meeting->start({me, others});
    me->speak(0.9f);
    me->speak(0.1f);
    others->speak(0.8f);
    meeting->stop();
    meeting->drain();
    EXPECT_THAT(stored(), ElementsAre("others: loud", "me: quiet"));
    EXPECT_EQ(suppressed, 1);
    EXPECT_EQ(recognised, 3) << "also without times";
}

/// All sound here arrives late, so nothing has to wait for the clock.
class LateEchoTests : public TranscriptionPipelineTests {
protected:
    LateEchoTests() {
        startedAt = startedAt - 100;
        meeting = pipeline(loudness, true);
        meeting->start({me, others});
    }
    void waitForSegments(std::size_t count) {
        while (stored().size() < count) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }

    const std::shared_ptr<ManualSource> me = std::make_shared<ManualSource>(Speaker::me),
                                        others = std::make_shared<ManualSource>(Speaker::others);
    const double begun = platform::clocks::steadySeconds() - 100;
    std::unique_ptr<TranscriptionPipeline> meeting;
};

TEST_F(LateEchoTests, HoldsTheUsersWordsUntilTheOthersAreRecognised) {
    others->deliver(std::vector<float>(10 * 16'000, 0.8f), begun + 50); // and they go on talking
    me->speak(0.9f, begun + 53);
    me->speak(0.1f, begun + 56);
    while (backlog != 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_THAT(stored(), IsEmpty());
    others->speak(0.8f, begun + 60);
    waitForSegments(2);
    EXPECT_THAT(stored(), ElementsAre("others: loud", "me: quiet"));
}

TEST_F(LateEchoTests, DoesNotWaitForUnrecognisableSpeech) {
    others->speak(0.02f, begun + 50); // can't be recognised
    me->speak(0.1f, begun + 50);
    waitForSegments(1);
    others->deliver(std::vector<float>(16'000, 0.8f), begun + 60); // then their source dies
    me->speak(0.9f, begun + 60);
    waitForSegments(2);
    EXPECT_THAT(stored(), ElementsAre("me: quiet", "me: loud"));
}

TEST_F(TranscriptionPipelineTests, DrainWaitsForWordsBeingStored) {
    const auto me = std::make_shared<ManualSource>(Speaker::me);
    const auto meeting = pipeline(loudness, true);
    std::atomic<bool> storing = false, isStored = false;
    meeting->onSegment = [&](const Segment&) {
        storing = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        isStored = true;
    };
    meeting->start({me});
    me->speak();
    // They are held back for four seconds, then released by the clock.
    while (!storing) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    meeting->stop();
    meeting->drain();
    EXPECT_TRUE(isStored);
    EXPECT_THAT(stored(), ElementsAre("me: quiet"));
}

TEST_F(TranscriptionPipelineTests, ASourceThatFailsToStartEndsTheMeeting) {
    const auto good = std::make_shared<ManualSource>(Speaker::me);
    const auto bad = std::make_shared<ManualSource>(Speaker::others, [&] {
        good->speak();
        throw platform::Error("no sound");
    });
    const auto never = std::make_shared<ManualSource>(Speaker::others, [] { ADD_FAILURE(); });
    const auto meeting = pipeline(loudness);
    try {
        meeting->start({good, bad, never});
        ADD_FAILURE();
    } catch (const platform::Error& error) {
        EXPECT_STREQ(error.what(), "no sound");
    }
    EXPECT_TRUE(good->stopped);
    EXPECT_THAT(stored(), ElementsAre("me: quiet"));
    meeting->stop();
    meeting->drain();
}

TEST_F(TranscriptionPipelineTests, OutlivesTheTaskThatStartedIt) {
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const auto meeting = pipeline(loudness);
    const platform::Task<> starter([&] { meeting->start({source}); });
    starter.wait();
    starter.cancel();
    source->speak();
    meeting->stop();
    meeting->drain();
    EXPECT_THAT(stored(), ElementsAre("others: quiet"));
}

TEST_F(TranscriptionPipelineTests, RetriesStoringAfterAFullDisk) {
    Database disk(database.store->path(), false);
    const auto fill = [&] {
        disk.execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(ABORT, 'full'); END");
    };
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const auto meeting = pipeline(loudness);
    meeting->start({source});
    const auto speak = [&](float level, int failures) {
        source->speak(level);
        while (backlog != 0 || errors != failures) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    fill();
    speak(0.9f, 1);
    speak(0.1f, 2);
    disk.execute("DROP TRIGGER full");
    speak(0.9f, 2);
    EXPECT_THAT(stored(), ElementsAre("others: loud", "others: quiet", "others: loud"));

    fill();
    speak(0.1f, 3);
    meeting->stop();
    EXPECT_FALSE(meeting->drain());
    EXPECT_EQ(errors, 3) << "as reported";
    disk.execute("DROP TRIGGER full");
    EXPECT_TRUE(meeting->drain());
    EXPECT_THAT(stored(), SizeIs(4));
}

TEST_F(TranscriptionPipelineTests, ReportsWhatCannotBeStored) {
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    TranscriptionPipeline meeting(
        std::make_shared<TranscriptStore>(database.store->path(), true), database.meetingId,
        database.startedAt, std::make_shared<ScriptedTranscriber>(loudness), HallucinationFilter({}), false);
    meeting.onError = [this](const std::exception_ptr& error) {
        ++errors;
        EXPECT_THROW(std::rethrow_exception(error), StoreError);
    };
    std::vector<std::string> sourceErrors;
    meeting.onSourceError = [&](Speaker speaker, const std::exception_ptr&) {
        sourceErrors.emplace_back(rawValue(speaker));
    };
    meeting.start({source});
    source->speak();
    source->onError(std::make_exception_ptr(platform::Error("gone")));
    source->speak();
    meeting.stop();
    source->onError(std::make_exception_ptr(platform::Error("gone")));
    EXPECT_FALSE(meeting.drain());
    EXPECT_EQ(errors, 2);
    EXPECT_THAT(sourceErrors, ElementsAre("others"));
}

} // namespace
