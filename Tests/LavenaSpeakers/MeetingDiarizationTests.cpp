#include "LavenaSpeakers/MeetingDiarization.h"

#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaSpeakers/DiarizationEngine.h"
#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Platform/Tasks/Stream.h"
#include "Tests/Support/Namespaces.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"

#include <gmock/gmock.h>

using namespace lavena;
using platform::Stream;
using platform::Task;
using testing::ElementsAre;

namespace {

/// A meeting without real speaker recognition. Each pass over its sound finds the turns that the test wants.
class MeetingDiarizationTests : public testing::Test {
protected:
    /// Extends the meeting's sound to this time. Adds a single sample: the gap before it counts as silence.
    void extendSoundTo(double seconds) {
        const auto end = std::int64_t(seconds * SpeakerAudioBuffer::sampleRate);
        meeting.audio->append(std::vector<float>{0.1f}, end - 1);
    }
    MeetingSpeakers stored() { return store->speakers(meetingId); }

    /// Returns the turns that a pass finds in the meeting's first `seconds`.
    std::function<std::vector<SpeakerTurn>(double seconds)> findTurns = [](double seconds) {
        return std::vector<SpeakerTurn>{{0, seconds, 1}};
    };

    std::weak_ptr<const vantor::PreparedDiarization> latestCache; ///< what a pass hands on to the next one

    const platform::TemporaryFolder folder;
    const std::shared_ptr<TranscriptStore> store =
        std::make_shared<TranscriptStore>(folder / "lavena.sqlite");
    const std::int64_t meetingId = store->createMeeting("Call", platform::Date::now()).id;
    MeetingDiarization meeting{std::make_shared<DiarizationEngine>([this](const auto& audio, auto& cache) {
                                   cache = std::make_shared<const vantor::PreparedDiarization>();
                                   latestCache = cache;
                                   return findTurns(audio->duration());
                               }),
                               store, meetingId};
};

TEST_F(MeetingDiarizationTests, PassesGetRarerAsTheMeetingGrows) {
    std::vector<int> passes;
    for (int seconds = 15; seconds <= 1100; seconds += 15) {
        extendSoundTo(seconds);
        // A failed pass isn't repeated before its time either.
        findTurns = [&](double) -> std::vector<SpeakerTurn> {
            if (seconds == 180) throw platform::Error("no network");
            return {{0, 1, 1}};
        };
        const double before = stored().coveredUntil;
        const bool hasNewTurns = meeting.livePassIfDue();
        EXPECT_EQ(hasNewTurns, stored().coveredUntil > before);
        if (hasNewTurns) passes.push_back(seconds);
    }
    // The next pass comes when the sound has grown by two minutes or by a quarter, whichever is more.
    EXPECT_THAT(passes, ElementsAre(60, 300, 420, 540, 675, 855, 1080)) << "the pass at 180 failed";
}

TEST_F(MeetingDiarizationTests, SpeakersKeepTheirNumbers) {
    extendSoundTo(60);
    findTurns = [](double) { return std::vector<SpeakerTurn>{{0, 20, 1}, {20, 60, 2}}; };
    EXPECT_TRUE(meeting.livePassIfDue());
    extendSoundTo(180);
    findTurns = [](double) { return std::vector<SpeakerTurn>{{0, 20, 2}, {20, 60, 1}, {100, 170, 1}}; };
    EXPECT_TRUE(meeting.livePassIfDue());
    const std::vector<SpeakerTurn> kept{{0, 20, 1}, {20, 60, 2}, {100, 170, 2}};
    EXPECT_EQ(stored().turns, kept);
    EXPECT_EQ(stored().coveredUntil, 180);

    // Speakers that were found stay when a later pass finds nobody.
    extendSoundTo(300);
    findTurns = [](double) { return std::vector<SpeakerTurn>{}; };
    EXPECT_FALSE(meeting.livePassIfDue());
    EXPECT_FALSE(meeting.finish());
    EXPECT_EQ(stored().turns, kept);
    EXPECT_EQ(stored().coveredUntil, 180);
}

TEST_F(MeetingDiarizationTests, LastPassCoversEverythingAndFreesTheSound) {
    extendSoundTo(10);
    EXPECT_FALSE(meeting.livePassIfDue());
    EXPECT_TRUE(meeting.finish());
    EXPECT_THAT(stored().turns, ElementsAre(SpeakerTurn{0, 10, 1}));
    EXPECT_EQ(meeting.audio->storedSamples(), 0);
    EXPECT_TRUE(latestCache.expired());
    extendSoundTo(600);
    EXPECT_FALSE(meeting.livePassIfDue());
}

TEST_F(MeetingDiarizationTests, FailedLastPassKeepsEarlierTurns) {
    std::vector<std::string> log;
    const platform::LogCapture capture([&](const auto& entry) { log.push_back(entry.message); });
    extendSoundTo(60);
    EXPECT_TRUE(meeting.livePassIfDue());
    extendSoundTo(70);
    findTurns = [](double) -> std::vector<SpeakerTurn> { throw platform::Error("out of memory"); };
    EXPECT_THROW(meeting.finish(), platform::Error);
    EXPECT_THAT(stored().turns, ElementsAre(SpeakerTurn{0, 60, 1}));
    EXPECT_EQ(meeting.audio->storedSamples(), 0);
    EXPECT_THAT(log, ElementsAre(testing::HasSubstr("out of memory")));
}

TEST_F(MeetingDiarizationTests, LastPassWaitsWhileTheDiskIsFull) {
    const auto disk = folder / "disk", filler = disk / "filler";
    platform::files::createFolder(disk);
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::mountDisk(disk, 1 << 20);
        const auto storeOnDisk = std::make_shared<TranscriptStore>(disk / "lavena.sqlite");
        const auto id = storeOnDisk->createMeeting("Call", platform::Date::now()).id;
        MeetingDiarization call(std::make_shared<DiarizationEngine>([](const auto&, auto&) {
                                    return std::vector<SpeakerTurn>(1000, {0, 1, 1});
                                }),
                                storeOnDisk, id);
        call.audio->append(std::vector<float>{0.1f}, 0);
        EXPECT_THROW(platform::File(filler, platform::File::Mode::create).write(std::string(1 << 20, ' ')),
                     platform::FileError);
        const Task<bool> end([&] { return call.finish(); });
        while (call.audio->storedSamples() > 0)
            platform::sleepSeconds(0.01); // the sound is freed before the turns are stored
        EXPECT_TRUE(storeOnDisk->speakers(id).turns.empty());
        platform::files::remove(filler);
        EXPECT_TRUE(end.value());
        EXPECT_EQ(storeOnDisk->speakers(id).turns.size(), 1000u);
    });
}

TEST_F(MeetingDiarizationTests, FinishWaitsForARunningPass) {
    Stream<bool> begun, mayContinue;
    findTurns = [&](double seconds) {
        begun.push(true);
        mayContinue.next();
        return std::vector<SpeakerTurn>{{0, seconds, 1}};
    };
    extendSoundTo(60);
    const Task<bool> live([&] { return meeting.livePassIfDue(); });
    begun.next();
    extendSoundTo(600);
    EXPECT_FALSE(meeting.livePassIfDue());

    const Task<bool> cancelled([&] { return meeting.finish(); });
    cancelled.cancel();
    EXPECT_THROW(cancelled.value(), platform::CancellationError);
    EXPECT_EQ(meeting.audio->storedSamples(), 2)
        << "one from each call of extendSoundTo(); none is freed yet";

    const Task<bool> end([&] { return meeting.finish(); });
    mayContinue.push(true);
    EXPECT_TRUE(live.value());
    mayContinue.push(true);
    EXPECT_TRUE(end.value());
    EXPECT_EQ(stored().coveredUntil, 600);
}

} // namespace
