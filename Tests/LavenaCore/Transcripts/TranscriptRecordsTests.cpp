#include "LavenaCore/Transcripts/TranscriptRecords.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

constexpr int hour = 3600;

class TranscriptRecordsTests : public testing::Test {
protected:
    TranscriptRecord stored(const Meeting& meeting) const {
        return TranscriptRecords(folder.path()).find(meeting);
    }

    const platform::TemporaryFolder folder;
    const platform::Path file = folder / "transcript-files.json";
    const Meeting meeting{1, "Plan", {1741939507.9}}, laterMeeting{2, "Budget", {1741943107}};
    /// Has the same id and title as `meeting`, but begins in another second.
    const Meeting meetingOfAnotherDatabase{1, "Plan", {1741939508}};
};

TEST_F(TranscriptRecordsTests, OutliveTheApplication) {
    const test::ScopedTimeZone warsaw("Europe/Warsaw");
    TranscriptRecords records(folder.path());
    records.markFileNeeded(meeting);
    TranscriptRecord record = records.find(meeting);
    EXPECT_THAT(TranscriptRecords(folder.path()).unfinishedMeetings(), ElementsAre(1));
    record.versionDigests = {"12ab", "34cd"};
    records.set(record);
    EXPECT_EQ(stored(meeting), record);
    record.isUnfinished = false;
    record.file = "/home/me/My  notes/2025-03-14 09-05-07 Plan.md";
    records.set(record);
    EXPECT_EQ(stored(meeting), record) << "with all versions, as an editor may still have the first one open";
    records.markFileNeeded(laterMeeting);
    record.versionDigests = {"34cd"}; // only the record that was changed last keeps its earlier versions

    const test::ScopedTimeZone tokyo("Asia/Tokyo");
    EXPECT_EQ(stored(meeting), record);
    EXPECT_EQ(stored(meeting).offsetSeconds, hour);
    EXPECT_EQ(stored(meetingOfAnotherDatabase).offsetSeconds, 9 * hour); // no record: the present zone
    for (const Meeting& each : {meeting, laterMeeting}) records.remove(each.id);
    EXPECT_EQ(platform::files::read(file), "[]") << "nothing tells of a deleted meeting";
}

TEST_F(TranscriptRecordsTests, StayInMemoryIfTheyCannotBeStored) {
    platform::files::createFolder(file);
    TranscriptRecords records(folder.path());
    records.markFileNeeded(meeting);
    EXPECT_THAT(records.unfinishedMeetings(), ElementsAre(1));
    platform::files::remove(file);
    records.unfinishedMeetings(); // also tries again to store the records
    EXPECT_TRUE(stored(meeting).isUnfinished);
}

TEST_F(TranscriptRecordsTests, DistinguishTheRepeatedHourWhenClocksGoBack) {
    const test::ScopedTimeZone warsaw("Europe/Warsaw");
    constexpr double halfPastTwo = 1761438600; // on 2025-10-26, half an hour before three becomes two again
    const Meeting first{1, "Night", {halfPastTwo}}, second{2, "Night", {halfPastTwo + hour}};
    TranscriptRecords records(folder.path());
    records.markFileNeeded(first);
    EXPECT_EQ(records.find(first).offsetSeconds, 2 * hour);
    // The second meeting has no record yet, so find() returns a new one.
    EXPECT_EQ(records.find(second).offsetSeconds, hour + 1)
        << "both begin at the same local time, so the second file's name is a second later";
}

} // namespace
