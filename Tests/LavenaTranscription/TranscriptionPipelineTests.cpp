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
        made->onBacklogChange = [this](std::int64_t count) { backlog = count; };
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

constexpr float loud = 0.9f, quiet = 0.1f, tooQuiet = 0.02f;

/// Stands in for the recogniser: "recognises" the word "loud" or "quiet", or fails if the sound is too quiet.
RecognisedSpeech recogniseLoudness(std::span<const float> samples) {
    const float loudest = *std::ranges::max_element(samples);
    if (loudest < 0.05f) throw platform::Error("too quiet");
    return {loudest > 0.5f ? "loud" : "quiet", {}};
}

TEST_F(TranscriptionPipelineTests, ContinuesAfterAnUnrecognisedUtterance) {
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const auto meeting = pipeline(recogniseLoudness);
    std::vector<std::string> heard;
    meeting->onSegment = [&](const Segment& segment) { heard.push_back(segment.text); };
    meeting->start({source});
    for (const float level : {loud, tooQuiet, quiet}) source->speak(level);
    source->deliver(std::vector<float>(16'000, loud)); // cut off by the end of the meeting
    meeting->stop();
    EXPECT_TRUE(source->stopped);
    meeting->drain();
    EXPECT_THAT(stored(), ElementsAre("others: loud", "others: quiet", "others: loud"));
    EXPECT_THAT(heard, ElementsAre("loud", "quiet", "loud"));
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(backlog, 0);

    // The sound comes faster than real time, so times are positions in the recording. Each speak() delivers
    // 1.2 s of sound and 1.2 s of silence. An utterance also includes 0.2 s before its sound and 0.72 s after
    // it.
    const auto segments = database.store->segments(database.meetingId);
    EXPECT_DOUBLE_EQ(segments[1].start, 2 * 2.4 - 0.2);
    EXPECT_DOUBLE_EQ(segments[1].end, 2 * 2.4 + 1.2 + 0.72);
    EXPECT_DOUBLE_EQ(segments[2].end, 3 * 2.4 + 1);
}

TEST_F(TranscriptionPipelineTests, KeepsTheOthersSoundAndTheTimesOfTheirWords) {
    const auto speakerAudio = std::make_shared<SpeakerAudioBuffer>(60);
    const auto others = std::make_shared<ManualSource>(Speaker::others);
    const auto me = std::make_shared<ManualSource>(Speaker::me);
    const auto meeting = pipeline(
        [](std::span<const float> samples) {
            RecognisedSpeech speech = recogniseLoudness(samples);
            // A recogniser doesn't find the times of all words: here, it finds none in quiet utterances.
            const bool knowsTimes = *std::ranges::max_element(samples) > 0.2f;
            if (knowsTimes) speech.words = {{" " + speech.text, 0.2, 1.2}};
            return speech;
        },
        /*echoSuppression=*/true, speakerAudio);
    meeting->start({me, others});
    others->speak(loud);
    others->speak(loud);
    others->speak(quiet);
    me->speak(0.4f);
    meeting->stop();
    meeting->drain();

    const MeetingSpeakers speakers = database.store->speakers(database.meetingId);
    const auto segments = database.store->segments(database.meetingId);
    ASSERT_THAT(segments, SizeIs(4));
    ASSERT_THAT(speakers.words, SizeIs(2)) << "only those of the others' loud utterances";
    constexpr double start = 2.2; // of the second utterance: 0.2 s before its sound
    EXPECT_THAT(speakers.words.at(segments[1].id), ElementsAre(TimedWord{" loud", start + 0.2, start + 1.2}));
    EXPECT_EQ(speakerAudio->storedSamples(), 3 * ManualSource::spokenSamples);
    EXPECT_GT(speakerAudio->snapshot()->floats()[ManualSource::spokenSamples], 0.8f) << "the second sound";
}

TEST_F(TranscriptionPipelineTests, MissingBeginningCountsAsSilence) {
    TranscriptionPipeline meeting(database.store, database.meetingId, platform::Date::now() - 100,
                                  std::make_shared<ScriptedTranscriber>(recogniseLoudness),
                                  HallucinationFilter({}), /*echoSuppression=*/false);
    const auto source = std::make_shared<ManualSource>(Speaker::me);
    meeting.start({source});
    source->speak();
    source->speak();
    meeting.stop();
    meeting.drain();
    const auto segments = database.store->segments(database.meetingId);
    ASSERT_THAT(segments, SizeIs(2));
    EXPECT_GE(segments[0].start, 99.5);
    EXPECT_LT(segments[0].start, 130) << "even if the machine is very busy";
    // Each speak() takes 2.4 s. Only the second utterance includes 0.2 s of silence before its sound.
    EXPECT_NEAR(segments[1].start - segments[0].start, 2.4 - 0.2, 0.04);
}

TEST_F(TranscriptionPipelineTests, TranscribesAQuietUserButNotTheSoundOfTheUsersHeadphones) {
    auto sentence = AudioFileReader::samples(test::resources() / "speech-mini/speech/en-report.wav");
    sentence.resize(4 * 16'000);
    std::vector<float> quietSentence = sentence, silence(sentence.size());
    for (float& sample : quietSentence) sample *= 0.03f;
    /// Returns how many utterances of the user are transcribed if their microphone hears four quiet
    /// sentences.
    const auto countMine = [&](const std::vector<float>& saidByOthers, bool changesMicrophone = false) {
        const auto me = std::make_shared<ManualSource>(Speaker::me);
        const auto others = std::make_shared<ManualSource>(Speaker::others);
        std::atomic<int> mine = 0;
        const auto meeting = pipeline([](std::span<const float>) { return RecognisedSpeech{"yes", {}}; });
        meeting->onSegment = [&](const Segment& segment) {
            if (segment.speaker == Speaker::me) ++mine;
        };
        meeting->start({me, others});
        if (changesMicrophone) {
            me->deliver(sentence); // from the first microphone, at the usual level
            me->onSamples({.samples = {}, .isFirstFromDevice = true});
        }
        for (int sentences = 0; sentences < 4; ++sentences)
            for (std::size_t at = 0; at < quietSentence.size(); at += 1600) {
                me->deliver(std::span(quietSentence).subspan(at, 1600));
                others->deliver(std::span(saidByOthers).subspan(at, 1600));
            }
        meeting->stop();
        meeting->drain();
        return mine.load();
    };
    EXPECT_EQ(countMine(silence), 4);
    EXPECT_EQ(countMine(silence, /*changesMicrophone=*/true), 1 + 4);
    // If the others speak at the same time, the quiet voice must be theirs, from the user's headphones.
    EXPECT_EQ(countMine(sentence), 0);
}

TEST_F(TranscriptionPipelineTests, PlacesLateSoundByItsTimestamp) {
    TranscriptionPipeline meeting(database.store, database.meetingId, platform::Date::now() - 100,
                                  std::make_shared<ScriptedTranscriber>(recogniseLoudness),
                                  HallucinationFilter({}), /*echoSuppression=*/false);
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    meeting.start({source});
    const double begun = platform::clocks::steadySeconds() - 100;
    // All of it arrives now. Each speak() takes 2.4 s, so there is a gap of 10 s after the second one.
    for (const double time : {50.0, 52.4, 64.8, 67.2}) source->speak(quiet, begun + time);
    meeting.stop();
    meeting.drain();
    std::vector<double> starts;
    for (const Segment& segment : database.store->segments(database.meetingId))
        starts.push_back(segment.start);
    // An utterance also includes 0.2 s of the sound before it, but not of a gap.
    EXPECT_THAT(starts, testing::Pointwise(testing::DoubleNear(0.25), {50.0, 52.4 - 0.2, 64.8, 67.2 - 0.2}));
}

/// A recording ends when both sides have been silent for a while. A source may stop delivering sound then.
TEST_F(TranscriptionPipelineTests, SideWithoutSoundCountsAsSilent) {
    const auto meeting = pipeline(recogniseLoudness);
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
            return recogniseLoudness(samples);
        },
        /*echoSuppression=*/true);
    std::atomic<std::int64_t> suppressed = 0;
    meeting->onEchoSuppressed = [&](std::int64_t count) { suppressed = count; };
    meeting->start({me, others});
    me->speak(loud); // an echo of what the others say
    me->speak(quiet);
    others->speak(loud);
    meeting->stop();
    meeting->drain();
    EXPECT_THAT(stored(), ElementsAre("others: loud", "me: quiet"));
    EXPECT_EQ(suppressed, 1);
    EXPECT_EQ(recognised, 3) << "nothing is recognised twice, even without word times";
}

/// The user's words are held for a few seconds, because they may turn out to be an echo of the others. Here,
/// the meeting began 100 s ago, and its sound only arrives now. So these seconds are over, and the words only
/// wait until the others' earlier speech is recognised.
class LateEchoTests : public TranscriptionPipelineTests {
protected:
    LateEchoTests() {
        startedAt = startedAt - 100;
        meeting = pipeline(recogniseLoudness, /*echoSuppression=*/true);
        meeting->start({me, others});
    }
    void waitForSegments(std::size_t count) {
        while (stored().size() < count) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }

    const std::shared_ptr<ManualSource> me = std::make_shared<ManualSource>(Speaker::me),
                                        others = std::make_shared<ManualSource>(Speaker::others);
    /// `startedAt` as a time of the steady clock, by which sound is dated
    const double begun = platform::clocks::steadySeconds() - 100;
    std::unique_ptr<TranscriptionPipeline> meeting;
};

TEST_F(LateEchoTests, HoldsTheUsersWordsUntilTheOthersAreRecognised) {
    others->deliver(std::vector<float>(10 * 16'000, loud), begun + 50); // no silence ends this utterance yet
    me->speak(loud, begun + 53);                                        // its echo
    me->speak(quiet, begun + 56);
    while (backlog != 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_THAT(stored(), IsEmpty());
    others->speak(loud, begun + 60); // continues the utterance, and ends it
    waitForSegments(2);
    EXPECT_THAT(stored(), ElementsAre("others: loud", "me: quiet"));
}

TEST_F(LateEchoTests, DoesNotWaitForUnrecognisableSpeech) {
    others->speak(tooQuiet, begun + 50);
    me->speak(quiet, begun + 50);
    waitForSegments(1);
    others->deliver(std::vector<float>(16'000, loud), begun + 60); // then their source dies
    me->speak(loud, begun + 60); // the end of the others' utterance isn't awaited for long
    waitForSegments(2);
    EXPECT_THAT(stored(), ElementsAre("me: quiet", "me: loud"));
}

TEST_F(TranscriptionPipelineTests, DrainWaitsForWordsBeingStored) {
    const auto me = std::make_shared<ManualSource>(Speaker::me);
    const auto meeting = pipeline(recogniseLoudness, /*echoSuppression=*/true);
    std::atomic<bool> storing = false, isStored = false;
    meeting->onSegment = [&](const Segment&) {
        storing = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        isStored = true;
    };
    meeting->start({me});
    me->speak();
    // The words may be an echo, so they are only stored after four seconds, in the background.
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
        throw platform::Error("no audio");
    });
    const auto never = std::make_shared<ManualSource>(Speaker::others, [] { ADD_FAILURE(); });
    const auto meeting = pipeline(recogniseLoudness);
    try {
        meeting->start({good, bad, never});
        ADD_FAILURE();
    } catch (const platform::Error& error) {
        EXPECT_STREQ(error.what(), "no audio");
    }
    EXPECT_TRUE(good->stopped);
    EXPECT_THAT(stored(), ElementsAre("me: quiet"));
    meeting->stop();
    meeting->drain();
}

TEST_F(TranscriptionPipelineTests, OutlivesTheTaskThatStartedIt) {
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const auto meeting = pipeline(recogniseLoudness);
    const platform::Task<> starter([&] { meeting->start({source}); });
    starter.wait();
    starter.cancel();
    source->speak();
    meeting->stop();
    meeting->drain();
    EXPECT_THAT(stored(), ElementsAre("others: quiet"));
}

TEST_F(TranscriptionPipelineTests, RetriesStoringAfterAFullDisk) {
    // This trigger makes every INSERT fail, as if the disk were full.
    Database connection(database.store->path(), /*readOnly=*/false);
    const auto fillDisk = [&] {
        connection.execute(
            "CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(ABORT, 'full'); END");
    };
    const auto freeDisk = [&] { connection.execute("DROP TRIGGER full"); };
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const auto meeting = pipeline(recogniseLoudness);
    meeting->start({source});
    /// Speaks, and waits until the utterance is processed and this many errors have been reported in all.
    const auto speak = [&](float level, int expectedErrors) {
        source->speak(level);
        while (backlog != 0 || errors != expectedErrors)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    fillDisk();
    speak(loud, /*expectedErrors=*/1);
    speak(quiet, /*expectedErrors=*/2);
    freeDisk();
    speak(loud, /*expectedErrors=*/2);
    EXPECT_THAT(stored(), ElementsAre("others: loud", "others: quiet", "others: loud"));

    fillDisk();
    speak(quiet, /*expectedErrors=*/3);
    meeting->stop();
    EXPECT_FALSE(meeting->drain());
    EXPECT_EQ(errors, 3) << "a failed retry isn't reported again";
    freeDisk();
    EXPECT_TRUE(meeting->drain());
    EXPECT_THAT(stored(), SizeIs(4));
}

TEST_F(TranscriptionPipelineTests, ReportsWhatCannotBeStored) {
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const auto readOnlyStore = std::make_shared<TranscriptStore>(database.store->path(), /*readOnly=*/true);
    TranscriptionPipeline meeting(readOnlyStore, database.meetingId, database.startedAt,
                                  std::make_shared<ScriptedTranscriber>(recogniseLoudness),
                                  HallucinationFilter({}), /*echoSuppression=*/false);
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
    EXPECT_THAT(sourceErrors, ElementsAre("others")) << "the second error came after the end";
}

} // namespace
