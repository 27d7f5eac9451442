#include "Platform/System/Files.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

using namespace platform;
using testing::ElementsAre;

namespace {
int modeOf(const Path& path) {
    struct stat data;
    return lstat(path.c_str(), &data) == 0 ? data.st_mode & 07777 : -1;
}
template<class Action>
std::optional<FileError::Case> failureOf(Action action) {
    try {
        action();
    } catch (const FileError& error) {
        return error.kind;
    }
    return std::nullopt;
}
std::vector<std::string> namesIn(const Path& folder) {
    std::vector<std::string> names;
    for (auto& entry : files::list(folder)) names.push_back(entry.filename());
    return names;
}
} // namespace

TEST(Files, WritingReplacesInOneStepAndKeepsModeAndLink) {
    TemporaryFolder folder;
    Path file = folder / "a.txt", link = folder / "link";
    files::write(file, "one");
    EXPECT_EQ(modeOf(file), 0600);
    chmod(file.c_str(), 0640);
    std::filesystem::create_symlink("a.txt", link);
    MemoryMap old(file);
    files::write(link, "two");
    EXPECT_EQ(old.text(), "one"); // who had it open sees no mixture
    EXPECT_EQ(files::read(file), "two");
    EXPECT_EQ(modeOf(file), 0640);
    EXPECT_TRUE(files::linkInfo(link)->isLink);

    std::filesystem::create_symlink("later/b.txt", folder / "dangling");
    files::createFolder(folder / "later");
    files::write(folder / "dangling", "three");
    EXPECT_EQ(files::read(folder / "later/b.txt"), "three");
    EXPECT_EQ(failureOf([&] { files::write(folder / "later", "x"); }), FileError::Case::isAFolder);
    EXPECT_EQ(failureOf([&] { files::write(folder / "none/c", "x"); }), FileError::Case::notFound);
    EXPECT_THAT(namesIn(folder.path()), ElementsAre("a.txt", "dangling", "later", "link")); // no leftovers
}
