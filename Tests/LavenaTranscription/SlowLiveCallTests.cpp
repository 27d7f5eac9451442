#include "LavenaAudio/AudioFileReader.h"
#include "LavenaAudio/MicrophoneCapture.h"
#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaAudio/SystemAudioCapture.h"
#include "LavenaTranscription/TranscriptionPipeline.h"
#include "LavenaTranscription/WhisperTranscriber.h"
#include "Platform/System/Host.h"
#include "Tests/LavenaTranscription/ScriptedMeeting.h"
#include "Tests/Support/PrivateSoundServer.h"
#include "Tests/Support/Resources.h"
#include "Tests/Support/Server.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <fcntl.h>
#include <malloc.h>
#include <random>
#include <sys/stat.h>
#include <thread>

using namespace lavena;
using namespace std::string_literals;
using platform::Date;
using platform::Path;
using testing::ElementsAre;
using testing::SizeIs;

namespace {

const Path resources = test::resources();

std::vector<float> phrase(const std::string& name) {
    return AudioFileReader::samples(resources / "speech-mini/speech" / (name + ".wav"));
}

/// Adds a sound to a 16 kHz recording at this time. The recording grows as needed.
void mix(std::vector<float>& recording, double seconds, const std::vector<float>& sound, float level = 1) {
    const auto start = std::size_t(seconds * 16'000);
    recording.resize(std::max(recording.size(), start + sound.size()));
    for (std::size_t i = 0; i < sound.size(); ++i) recording[start + i] += sound[i] * level;
}

/// Converts a sound from 16 kHz to the 48 kHz of the microphone.
std::vector<float> at48kHz(const std::vector<float>& sound) {
    std::vector<float> samples;
    for (std::size_t i = 0; i + 1 < sound.size(); ++i)
        for (int third = 0; third < 3; ++third)
            samples.push_back((sound[i] * float(3 - third) + sound[i + 1] * float(third)) / 3);
    return samples;
}

std::shared_ptr<WhisperTranscriber> smallModel(const Path& folder) {
    const Path models = folder / "models/tensylinc/auralex-coreml";
    std::filesystem::create_directories(models);
    std::filesystem::create_directory_symlink(resources / "speech-mini", models / "openai_whisper-mini");
    WhisperTranscriber::Settings settings;
    settings.model = "mini";
    settings.language = "en";
    settings.downloadBase = folder;
    auto transcriber = std::make_shared<WhisperTranscriber>(settings);
    transcriber->prepare();
    return transcriber;
}

/// Returns the files that this process has open for writing, because sound must not be written to any. Leaves
/// out shared memory, standard output and standard error.
std::vector<Path> filesOpenForWriting() {
    std::vector<Path> found;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const int file = std::stoi(entry.path().filename());
        struct stat status {};
        std::error_code gone;
        const Path target = std::filesystem::read_symlink(entry.path(), gone);
        if (file > 2 && !gone && fstat(file, &status) == 0 && S_ISREG(status.st_mode) &&
            (fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY && !target.string().starts_with("/memfd:"))
            found.push_back(target);
    }
    return found;
}

class SlowLiveCallTests : public testing::Test {
protected:
    /// Returns the stored segments, ordered by time.
    std::vector<Segment> stored(MeetingDatabase& database) {
        auto segments = database.store->segments(database.meetingId);
        std::ranges::sort(segments, {}, &Segment::start);
        return segments;
    }

    const platform::TemporaryFolder models;
};

TEST_F(SlowLiveCallTests, TranscribesBothSidesLive) {
    const std::vector<Path> inherited = filesOpenForWriting(); // a test runner leaves its log open
    test::PrivateSoundServer server;
    // The user's room, where the microphone hears the user and the loudspeaker.
    server.control({"load-module", "module-null-sink", "sink_name=room", "norewinds=1", "rate=48000"});
    server.control({"load-module", "module-remap-source", "source_name=desk", "master=room.monitor"});
    server.control({"load-module", "module-loopback", "source=output.monitor", "sink=room"});
    server.control({"set-default-source", "desk"});

    const auto transcriber = smallModel(models.path());
    // Times must count from the meeting's start, not from the first sound.
    MeetingDatabase database(/*startedSecondsAgo=*/5);
    TranscriptionPipeline pipeline(database.store, database.meetingId, database.startedAt, transcriber,
                                   HallucinationFilter(HallucinationFilter::defaultPhrases()),
                                   /*echoSuppression=*/true);
    std::atomic<std::int64_t> echoes = 0;
    pipeline.onEchoSuppressed = [&](std::int64_t count) { echoes = count; };
    pipeline.start({std::make_shared<MicrophoneCapture>(), std::make_shared<SystemAudioCapture>()});

    const struct {
        Speaker speaker;
        const char *sound, *text;
        double seconds; ///< length of the speech in the sound
    } spoken[] = {{Speaker::others, "en-meeting", "The meeting starts at ten.", 1.68},
                  {Speaker::me, "en-report", "Please finish the report next week.", 2.18},
                  {Speaker::others, "en-room", "Room number seven is open.", 1.51},
                  {Speaker::me, "en-number", "My number is eight nine two six.", 1.99}};
    std::vector<double> begun;
    for (const auto& [speaker, sound, text, seconds] : spoken) {
        begun.push_back(Date::now() - database.startedAt);
        if (speaker == Speaker::others) {
            server.play(phrase(sound), 16'000, "zoom")->wait();
        } else {
            server.control({"upload-sample", resources / "speech-mini/speech" / (sound + ".wav"s), sound});
            server.control({"play-sample", sound, "room"});
        }
        test::waitUntil(text, [&] {
            return database.store->segmentCount(database.meetingId) >= std::int64_t(begun.size());
        });
    }
    for (const Path& file : filesOpenForWriting()) {
        if (std::ranges::find(inherited, file) != inherited.end()) continue;
        EXPECT_EQ(file.parent_path(), database.folder.path());
    }
    pipeline.stop();
    pipeline.drain();

    begun.push_back(Date::now() - database.startedAt);
    const auto segments = stored(database);
    ASSERT_THAT(segments, SizeIs(std::size(spoken)));
    for (std::size_t i = 0; i < segments.size(); ++i) {
        EXPECT_EQ(segments[i].speaker, spoken[i].speaker);
        EXPECT_EQ(segments[i].text, spoken[i].text);
        EXPECT_GT(segments[i].start, begun[i]);
        EXPECT_LT(segments[i].end, begun[i + 1]);
        // An utterance begins 0.2 s before its first sound and ends 0.7 s after the last.
        EXPECT_NEAR(segments[i].end - segments[i].start, spoken[i].seconds + 0.9, 0.3);
    }
    EXPECT_EQ(echoes, 2);
    // No sound may be stored.
    std::uintmax_t bytes = 0;
    for (const auto& file : std::filesystem::directory_iterator(database.folder.path()))
        bytes += file.file_size();
    EXPECT_LT(bytes, 200'000u) << "less than the sound of one side";
}

/// Takes `delaySeconds` longer than `inner` for every utterance.
class SlowTranscriber : public SpeechTranscriber {
public:
    SlowTranscriber(std::shared_ptr<SpeechTranscriber> inner, double delaySeconds)
        : inner_(std::move(inner)), delaySeconds_(delaySeconds) {}
    std::string transcribe(std::span<const float> samples) override {
        return transcribeWithRoughTimes(samples).text;
    }
    RecognisedSpeech transcribeWithRoughTimes(std::span<const float> samples) override {
        platform::sleepSeconds(delaySeconds_);
        return inner_->transcribeWithRoughTimes(samples);
    }

private:
    std::shared_ptr<SpeechTranscriber> inner_;
    double delaySeconds_;
};

TEST_F(SlowLiveCallTests, DropsEchoesHoweverSlowTheRecognition) {
    std::vector<float> othersSound, microphoneSound;
    mix(othersSound, 0, phrase("en-meeting"));
    mix(othersSound, 2.7, phrase("en-room"));
    mix(othersSound, 5.3, phrase("en-call"));
    mix(microphoneSound, 8.5, phrase("en-report"));
    mix(microphoneSound, 12, phrase("en-number"));
    mix(microphoneSound, 0.1, othersSound, 0.3f); // the echo
    microphoneSound.resize(microphoneSound.size() + 16'000);
    othersSound.resize(microphoneSound.size());
    std::vector<float> noisySound = othersSound; // the noise makes it a single utterance
    std::mt19937 random;
    std::normal_distribution<float> noise(0, 0.007f);
    for (float& sample : noisySound) sample += noise(random);

    const auto model = smallModel(models.path());
    const auto call = [&](const std::vector<float>& others, double recognitionDelay) {
        MeetingDatabase database;
        TranscriptionPipeline pipeline(database.store, database.meetingId, database.startedAt,
                                       std::make_shared<SlowTranscriber>(model, recognitionDelay),
                                       HallucinationFilter({}), /*echoSuppression=*/true);
        const auto loudspeaker = std::make_shared<ManualSource>(Speaker::others);
        const auto microphone = std::make_shared<ManualSource>(Speaker::me);
        pipeline.start({microphone, loudspeaker});
        const double begun = platform::clocks::steadySeconds();
        for (std::size_t at = 0; at + 1600 <= microphoneSound.size(); at += 1600) {
            const double time = begun + double(at) / 16'000;
            platform::sleepSeconds(time + 0.1 - platform::clocks::steadySeconds());
            loudspeaker->deliver(std::span(others).subspan(at, 1600), time);
            microphone->deliver(std::span(microphoneSound).subspan(at, 1600), time);
        }
        pipeline.stop();
        pipeline.drain();
        std::string mine, theirs;
        for (const Segment& segment : stored(database))
            (segment.speaker == Speaker::me ? mine : theirs) += segment.text + " ";
        EXPECT_EQ(mine, "Please finish the report next week. My number is eight nine two six. ")
            << recognitionDelay;
        EXPECT_EQ(theirs, "The meeting starts at ten. Room number seven is open. "
                          "Anna will call you on Saturday. ")
            << recognitionDelay;
    };
    std::vector<std::jthread> calls;
    for (const double recognitionDelay : {0.5, 3.0, 5.0})
        for (const auto* others : {&othersSound, &noisySound})
            calls.emplace_back(call, std::cref(*others), recognitionDelay);
}

/// Throws while it is down.
class UnreliableTranscriber : public SpeechTranscriber {
public:
    explicit UnreliableTranscriber(std::shared_ptr<SpeechTranscriber> inner) : inner_(std::move(inner)) {}
    std::string transcribe(std::span<const float> samples) override {
        if (isDown) throw platform::Error("down");
        return inner_->transcribe(samples);
    }
    std::atomic<bool> isDown = false;

private:
    std::shared_ptr<SpeechTranscriber> inner_;
};

TEST_F(SlowLiveCallTests, KeepsUtterancesFromBeforeAFailure) {
    test::PrivateSoundServer server;
    const auto microphone = server.plugInMicrophone();
    const auto transcriber = std::make_shared<UnreliableTranscriber>(smallModel(models.path()));
    MeetingDatabase database;
    TranscriptionPipeline pipeline(database.store, database.meetingId, database.startedAt, transcriber,
                                   HallucinationFilter({}), /*echoSuppression=*/true);
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> events;
    const auto note = [&](const std::string& event) {
        std::lock_guard lock(mutex);
        events.push_back(event);
        changed.notify_all();
    };
    const auto happens = [&](const std::string& event) {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, std::chrono::seconds(60),
                                [&] { return std::ranges::find(events, event) != events.end(); });
    };
    pipeline.onSegment = [&](const Segment& segment) { note(segment.text); };
    pipeline.onError = [&](const std::exception_ptr&) { note("not recognised"); };
    pipeline.onSourceError = [&](Speaker speaker, const std::exception_ptr&) {
        note(std::string(rawValue(speaker)) + " lost");
    };
    pipeline.start({std::make_shared<MicrophoneCapture>(), std::make_shared<SystemAudioCapture>()});

    server.play(phrase("en-meeting"))->wait();
    EXPECT_TRUE(happens("The meeting starts at ten."));
    transcriber->isDown = true;
    server.play(phrase("en-report"))->wait();
    EXPECT_TRUE(happens("not recognised"));
    transcriber->isDown = false;
    server.play(phrase("en-room"))->wait();
    EXPECT_TRUE(happens("Room number seven is open."));
    microphone->feed(at48kHz(phrase("en-number")));
    microphone->wait();
    std::this_thread::sleep_for(std::chrono::milliseconds(300)); // until it reaches the pipeline

    server.crash();
    EXPECT_TRUE(happens("others lost"));
    EXPECT_TRUE(happens("me lost"));
    pipeline.stop();
    pipeline.drain();
    std::vector<std::string> texts;
    for (const Segment& segment : stored(database)) texts.push_back(segment.text);
    EXPECT_THAT(texts, ElementsAre("The meeting starts at ten.", "Room number seven is open.",
                                   "My number is eight nine two six."));
}

TEST_F(SlowLiveCallTests, AnHourAtFullSpeedLosesNothingAndLeaksNothing) {
    std::vector<float> recording;
    for (int meeting = 1; meeting <= 6; ++meeting)
        mix(recording, double(recording.size()) / 16'000 + 1,
            AudioFileReader::samples(resources / "voices-mini/meetings" /
                                     ("meeting" + std::to_string(meeting) + ".flac")));
    recording.resize(recording.size() + 16'000);
    const int rounds = int(3600 * 16'000 / recording.size()) + 1;

    const auto model = smallModel(models.path()); // takes a while, so it's done before the meeting begins
    MeetingDatabase database;
    const auto speakerAudio = std::make_shared<SpeakerAudioBuffer>(2 * 3600);
    TranscriptionPipeline pipeline(database.store, database.meetingId, database.startedAt, model,
                                   HallucinationFilter({}), /*echoSuppression=*/true, speakerAudio);
    std::atomic<std::int64_t> backlog = 0;
    std::atomic<int> errors = 0;
    pipeline.onBacklogChange = [&](std::int64_t count) { backlog = count; };
    pipeline.onError = [&](const std::exception_ptr&) { ++errors; };
    const auto source = std::make_shared<ManualSource>(Speaker::others);
    const double begun = platform::clocks::steadySeconds();
    pipeline.start({source});

    SpeechSegmenter segmenter;
    std::vector<double> expected, found; // starts of utterances
    std::vector<std::uint64_t> memory;   // in use after each round, without the sound in `speakerAudio`
    for (int round = 0; round < rounds; ++round) {
        source->deliver(recording, begun + round * double(recording.size()) / 16'000);
        for (const Utterance& utterance : segmenter.feed(recording))
            expected.push_back(double(utterance.startSample) / 16'000);
        while (backlog > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        malloc_trim(0); // free memory counts as used until it is returned
        memory.push_back(platform::host::residentMemory() -
                         std::uint64_t(speakerAudio->storedSamples()) * sizeof(std::int16_t));
    }
    pipeline.stop();
    pipeline.drain();
    for (const Segment& segment : stored(database)) found.push_back(segment.start);
    EXPECT_EQ(found, expected);
    EXPECT_GT(found.size(), 200u);
    EXPECT_EQ(errors, 0);
    EXPECT_EQ(speakerAudio->storedSamples(), rounds * std::int64_t(recording.size()));
    // Since the first rounds, memory has grown by less than a tenth of the sound that was processed.
    const std::uint64_t afterWarmUp = memory[2];
    const std::uint64_t sound = std::uint64_t(rounds) * recording.size() * sizeof(float);
    EXPECT_LT(memory.back(), afterWarmUp + sound / 10);
}

} // namespace
