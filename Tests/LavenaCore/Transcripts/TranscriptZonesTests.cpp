#include "LavenaCore/Transcripts/TranscriptZones.h"

#include "LavenaCore/Transcripts/TranscriptFiles.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::HasSubstr;
using testing::Not;

namespace {

class TranscriptZonesTests : public testing::Test {
protected:
    std::string name(const Meeting& meeting) const {
        return TranscriptFiles::fileName(TranscriptZones(folder.path()).placed(meeting));
    }

    const platform::TemporaryFolder folder;
    const platform::Path file = folder / "transcript-zones";
    const Meeting meeting{1, "Plan 2025-03-14 09:05", {1741939507.9}};
};

TEST_F(TranscriptZonesTests, KeepAFilesNameOnAJourney) {
    {
        const test::ScopedTimeZone warsaw("Europe/Warsaw");
        TranscriptZones(folder.path()).keep(meeting);
    }
    const test::ScopedTimeZone tokyo("Asia/Tokyo");
    TranscriptZones zones(folder.path());
    EXPECT_EQ(name(meeting), "2025-03-14 09-05-07 Plan.md");
    EXPECT_EQ(name({1, "Of another database", {1741939508}}), "2025-03-14 17-05-08 Of another database.md");

    platform::files::write(file, "?\n1741939507 3600\n17419395");
    EXPECT_EQ(name(meeting), "2025-03-14 09-05-07 Plan.md") << "what is damaged costs no other";
    zones.remove(meeting);
    EXPECT_EQ(name(meeting), "2025-03-14 17-05-07 Plan 2025-03-14 09-05.md");
    EXPECT_THAT(platform::files::read(file), Not(HasSubstr("1741939507")));

    platform::files::remove(file);
    platform::files::createFolder(file); // so nothing can be written
    zones.keep(meeting);
    const test::ScopedTimeZone utc("UTC");
    EXPECT_EQ(zones.placed(meeting).offsetSeconds, 9 * 3600);
}

TEST_F(TranscriptZonesTests, KeepTheTwiceTwoOClockOfAutumnApart) {
    const test::ScopedTimeZone warsaw("Europe/Warsaw");
    const Meeting first{1, "Night", {1761438600}}, second{2, "Night", {1761438600 + 3600}};
    ASSERT_EQ(name(first), name(second));
    TranscriptZones zones(folder.path());
    zones.keep(first);
    zones.keep(second);
    EXPECT_EQ(name(first), "2025-10-26 02-30-00 Night.md");
    EXPECT_EQ(name(second), "2025-10-26 02-30-01 Night.md");
}

} // namespace
