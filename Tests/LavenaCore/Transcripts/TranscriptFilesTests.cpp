#include "LavenaCore/Transcripts/TranscriptFiles.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

const test::ScopedTimeZone warsaw("Europe/Warsaw");

Meeting titled(std::string title) { return {1, std::move(title), {1741939507.9}}; }

std::string repeated(std::string_view text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

std::vector<std::string> names(const platform::Path& folder) {
    std::vector<std::string> names;
    for (const auto& path : platform::files::list(folder)) names.push_back(path.filename());
    return names;
}

TEST(TranscriptFilesTests, NamesFilesAfterStartAndTitle) {
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {" .-. ", ""},
        {"Spotkanie 2025-03-14 09:05", " Spotkanie"},
        {" Plan: A/B\t2025-03-14 09:05 -- ", " Plan- A-B"},
        {"a   b\\c\r\nd", " a b-c--d"},
        {repeated("ab ", 50), " " + repeated("ab ", 39) + "ab"},
        // A file name may have 255 bytes, which leaves 232 for the title.
        {repeated("ż", 130), " " + repeated("ż", 116)},
        {repeated("ż", 115) + "a -" + repeated("ż", 9), " " + repeated("ż", 115) + "a"},
        {repeated("👩‍👩‍👧", 20), " " + repeated("👩‍👩‍👧", 12)},
    };
    for (const auto& [title, part] : cases)
        EXPECT_EQ(TranscriptFiles::fileName(titled(title)), "2025-03-14 09-05-07" + part + ".md");
    const test::ScopedTimeZone utc("UTC");
    EXPECT_EQ(TranscriptFiles::fileName(titled("")), "2025-03-14 08-05-07.md");
}

TEST(TranscriptFilesTests, WritesFilesForAnyTitle) {
    const platform::TemporaryFolder folder;
    for (const std::string letter : {"a", "ж", "語", "👩‍👩‍👧"}) {
        const auto file = TranscriptFiles::file(titled(repeated(letter, 200)), folder / "new" / "folder");
        EXPECT_EQ(platform::files::read(*TranscriptFiles::write("text", file)), "text");
    }
}

TEST(TranscriptFilesTests, DoesNotOverwriteChangesMadeMeanwhile) {
    const platform::TemporaryFolder folder;
    const auto file = *TranscriptFiles::write("his", folder / "Plan.md");
    EXPECT_FALSE(TranscriptFiles::write("new", file, "ours"));
    EXPECT_FALSE(TranscriptFiles::write("new", file)) << "there was none";
    EXPECT_EQ(platform::files::read(file), "his");
    EXPECT_TRUE(TranscriptFiles::write("new", file, "his"));
    EXPECT_THAT(names(folder.path()), ElementsAre("Plan.md"));
}

TEST(TranscriptFilesTests, FindsAFileWithAPortableName) {
    // Such a disk doesn't allow the question mark.
    const platform::TemporaryFolder folder;
    const platform::Path held = folder / "2025-03-14 09-05-07 Co dalej-.md";
    platform::files::write(held, "text");
    EXPECT_EQ(TranscriptFiles::file(titled("Co dalej?"), folder.path()), held);
    TranscriptFiles::rename(held, titled("Plan"));
    EXPECT_THAT(names(folder.path()), ElementsAre("2025-03-14 09-05-07 Plan.md"));
}

TEST(TranscriptFilesTests, RemovesOnlyTheRemainsOfInterruptedWrites) {
    const platform::TemporaryFolder folder;
    const std::string old = ".lavena-abcdefghij01", recent = ".lavena-abcdefghij02",
                      other = ".lavena-notes.md";
    for (const std::string& name : {old, recent, other}) platform::files::write(folder / name, "");
    for (const std::string& name : {old, other})
        std::filesystem::last_write_time(folder / name, std::filesystem::file_time_type::clock::now() -
                                                            std::chrono::hours(2));
    platform::files::remove(*TranscriptFiles::write("", folder / "new"));
    EXPECT_THAT(names(folder.path()), testing::UnorderedElementsAre(recent, other));
}

TEST(TranscriptFilesTests, RenamesWithoutLoss) {
    const platform::TemporaryFolder folder;
    const auto file = [&](const std::string& title) {
        return TranscriptFiles::file(titled(title), folder.path());
    };
    const auto write = [&](const std::string& title) { TranscriptFiles::write(title, file(title)); };
    const auto rename = [&](const std::string& from, const std::string& to) {
        const auto now = TranscriptFiles::rename(file(from), titled(to));
        EXPECT_EQ(platform::files::read(now), from) << "tells where it is";
        return names(folder.path());
    };
    const std::string date = "2025-03-14 09-05-07 ";
    EXPECT_EQ(TranscriptFiles::rename(file("Plan"), titled("New")), file("Plan")) << "never written";
    write("Plan");
    EXPECT_THAT(rename("Plan", "plan"), ElementsAre(date + "plan.md"));
    write("Plan");
    EXPECT_THAT(rename("Plan", "plan"), ElementsAre(date + "Plan.md", date + "plan.md")) << "both survive";
    write("Other");
    EXPECT_THAT(rename("Other", "plan"), ElementsAre(date + "Other.md", date + "Plan.md", date + "plan.md"));
    EXPECT_EQ(platform::files::read(folder / (date + "plan.md")), "Plan") << "moved, never overwritten";
    EXPECT_THAT(rename("Other", "Third"), ElementsAre(date + "Plan.md", date + "Third.md", date + "plan.md"));
}

} // namespace
