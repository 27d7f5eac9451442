#include "LavenaCore/Transcripts/TranscriptFiles.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

const test::ScopedTimeZone warsaw("Europe/Warsaw");

constexpr double start = 1741939507.9; // 2025-03-14 09:05:07.9 in Warsaw

Meeting titled(std::string title) { return {1, std::move(title), {start}}; }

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
        // Titles are cut after 120 characters, and spaces at the end are removed.
        {repeated("ab ", 50), " " + repeated("ab ", 39) + "ab"},
        // A file name may have 255 bytes, which leaves 232 for the title.
        {repeated("ż", 130), " " + repeated("ż", 116)},
        // Here, the first 232 bytes end with a space, which is removed.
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
    const auto file = *TranscriptFiles::write("edited", folder / "Plan.md");
    EXPECT_FALSE(TranscriptFiles::write("new", file, "the text that Lavena knows"));
    EXPECT_FALSE(TranscriptFiles::write("new", file)) << "Lavena knows of no file";
    EXPECT_EQ(platform::files::read(file), "edited");
    EXPECT_TRUE(TranscriptFiles::write("new", file, "edited"));
    EXPECT_THAT(names(folder.path()), ElementsAre("Plan.md"));
}

TEST(TranscriptFilesTests, FindsAFileWithAPortableName) {
    // Some disks refuse a question mark, so the file's name has a hyphen instead.
    const platform::TemporaryFolder folder;
    const platform::Path existing = folder / "2025-03-14 09-05-07 Co dalej-.md";
    platform::files::write(existing, "text");
    EXPECT_EQ(TranscriptFiles::file(titled("Co dalej?"), folder.path()), existing);
    TranscriptFiles::rename(existing, titled("Plan"));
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
    const auto written = TranscriptFiles::write("", folder / "new"); // also removes the remains
    platform::files::remove(*written);
    EXPECT_THAT(names(folder.path()), testing::UnorderedElementsAre(recent, other));
}

TEST(TranscriptFilesTests, RenamesWithoutLoss) {
    const platform::TemporaryFolder folder;
    const auto file = [&](const std::string& title) {
        return TranscriptFiles::file(titled(title), folder.path());
    };
    const auto write = [&](const std::string& title) { TranscriptFiles::write(title, file(title)); };
    const auto rename = [&](const std::string& from, const std::string& to) {
        const auto newPath = TranscriptFiles::rename(file(from), titled(to));
        EXPECT_EQ(platform::files::read(newPath), from);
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
    EXPECT_EQ(platform::files::read(folder / (date + "plan.md")), "Plan") << "not overwritten by \"Other\"";
    EXPECT_THAT(rename("Other", "Third"), ElementsAre(date + "Plan.md", date + "Third.md", date + "plan.md"));
}

} // namespace
