#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <csignal>
#include <cstddef>
#include <gmock/gmock.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace platform;
using namespace std::string_view_literals;
using test::ScopedEnvironment;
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

/// From now on the system refuses this process every chmod, as shared folders and foreign file systems do.
void forbidChmod() {
#ifdef SYS_chmod
    constexpr unsigned chmodCall = SYS_chmod;
#else
    constexpr unsigned chmodCall = SYS_fchmodat;
#endif
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, chmodCall, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog program{std::size(rules), rules};
    prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}
} // namespace

TEST(Files, WritesAtomicallyAndKeepsModeAndLink) {
    TemporaryFolder folder;
    Path file = folder / "a.txt", link = folder / "link";
    files::write(file, "one");
    EXPECT_EQ(modeOf(file), 0600);
    chmod(file.c_str(), 0640);
    std::filesystem::create_symlink("a.txt", link);
    MemoryMap old(file);
    files::write(link, "two");
    EXPECT_EQ(old.text(), "one"); // a reader that has it open sees no mixture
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

TEST(Files, ConditionalWriteNeverReplacesAFileCreatedMeanwhile) {
    const TemporaryFolder folder;
    const Path file = folder / "file";
    const auto createAnother = [&] { // called just before the file appears
        files::write(file, "another");
        return true;
    };
    EXPECT_FALSE(files::write(file, "ours", createAnother));
    EXPECT_EQ(files::read(file), "another");
    EXPECT_TRUE(files::write(file, "ours", createAnother)) << "only a path without a file is protected";
    EXPECT_THAT(files::list(folder.path()), testing::SizeIs(1));
}

TEST(Files, RemovesStaleTemporaryFolders) {
    TemporaryFolder folder;
    const std::string old = ".lavena-abcdefghij01", growing = ".lavena-abcdefghij02";
    for (const std::string& name : {old, growing}) {
        files::createFolder(folder / name / "inner");
        files::write(folder / name / "inner/weights", "");
        const auto twoHoursAgo = std::filesystem::file_time_type::clock::now() - std::chrono::hours(2);
        // In the growing folder, the file was changed just now.
        if (name == old) std::filesystem::last_write_time(folder / name / "inner/weights", twoHoursAgo);
        for (const char* part : {"inner", ""})
            std::filesystem::last_write_time(folder / name / part, twoHoursAgo);
    }
    files::removeStaleTemporaryFiles(folder.path());
    EXPECT_THAT(namesIn(folder.path()), ElementsAre(old, growing)) << "removed a folder, not only files";
    files::removeStaleTemporaryFolders(folder.path());
    EXPECT_THAT(namesIn(folder.path()), ElementsAre(growing));
}

TEST(Files, FailedWriteKeepsTheOldFile) {
    TemporaryFolder folder;
    files::write(folder / "a", "old");
    // A limit on the size of files simulates a full disk.
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{.rlim_cur = 1000, .rlim_max = before.rlim_max};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_TRUE(failureOf([&] { files::write(folder / "a", std::string(5000, 'x')); }));
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, SIG_DFL);
    EXPECT_EQ(files::read(folder / "a"), "old");
    EXPECT_THAT(namesIn(folder.path()), ElementsAre("a"));
}

TEST(FilesDeathTest, WritesToADiskThatCannotStorePermissions) {
    TemporaryFolder folder;
    const auto writeAndCopy = [&] {
        forbidChmod();
        for (const char* text : {"one", "two"}) files::write(folder / "a.txt", text);
        files::copy(folder / "a.txt", folder / "b.txt");
        _exit(files::read(folder / "b.txt") == "two" ? 0 : 1);
    };
    EXPECT_EXIT(writeAndCopy(), testing::ExitedWithCode(0), "");
}

TEST(Files, MovingNeverOverwritesAndReplacingDoes) {
    TemporaryFolder folder;
    // The second place is on another device, if the machine has one.
    Path memory = "/dev/shm";
    std::optional<ScopedEnvironment> elsewhere;
    if (files::isFolder(memory) && access(memory.c_str(), W_OK) == 0) elsewhere.emplace("TMPDIR", memory);
    TemporaryFolder other;
    elsewhere.reset();

    for (const Path& place : {folder.path() / "same", other.path() / "other"}) {
        SCOPED_TRACE(place);
        files::createFolder(place);
        Path file = folder / "file", tree = folder / "tree";
        files::write(file, "new");
        chmod(file.c_str(), 0640);
        files::createFolder(tree / "inner");
        files::write(tree / "inner/a", "a");
        std::filesystem::create_symlink("inner/a", tree / "link");
        double modified = files::info(file)->modified.secondsSince1970;

        files::write(place / "taken", "old");
        EXPECT_EQ(failureOf([&] { files::move(file, place / "taken"); }), FileError::Case::exists);
        EXPECT_EQ(failureOf([&] { files::copy(file, place / "taken"); }), FileError::Case::exists);
        EXPECT_EQ(failureOf([&] { files::move(tree, place / "taken"); }), FileError::Case::exists);
        EXPECT_EQ(files::read(place / "taken"), "old");

        files::copy(tree, place / "copy");
        EXPECT_EQ(files::read(place / "copy/link"), "a");
        EXPECT_TRUE(files::linkInfo(place / "copy/link")->isLink);
        files::move(tree, place / "moved");
        EXPECT_FALSE(files::exists(tree));
        EXPECT_EQ(files::read(place / "moved/inner/a"), "a");

        files::replace(file, place / "taken"); // the new file takes the place of the old one
        EXPECT_FALSE(files::exists(file));
        EXPECT_EQ(files::read(place / "taken"), "new");
        EXPECT_EQ(modeOf(place / "taken"), 0640);
        EXPECT_NEAR(files::info(place / "taken")->modified.secondsSince1970, modified, 1e-6);
        files::replace(place / "taken", place / "moved"); // replaces a folder with content
        EXPECT_EQ(files::read(place / "moved"), "new");
        EXPECT_THAT(namesIn(place), ElementsAre("copy", "moved")); // no leftovers
    }
    files::createFolder(folder / "a/b");
    EXPECT_TRUE(failureOf([&] { files::copy(folder / "a", folder / "a/b/c"); }));
    EXPECT_EQ(failureOf([&] { files::copy(folder / "missing", folder / "x"); }), FileError::Case::notFound);
    std::filesystem::create_symlink("nowhere", folder / "dangling");
    EXPECT_FALSE(failureOf([&] { files::copy(folder / "dangling", folder / "x"); }));
    EXPECT_TRUE(failureOf([&] { files::move(folder / "a", folder / "a/b/c"); }));
    EXPECT_THAT(namesIn(folder / "a/b"), ElementsAre());
}

TEST(Files, FoldersArePrivateAndRemovedWithoutFollowingLinks) {
    TemporaryFolder folder;
    EXPECT_EQ(modeOf(folder.path()), 0700);
    files::createFolder(folder / "a/b/c/");
    files::createFolder(folder / "a/b/c");
    EXPECT_EQ(modeOf(folder / "a/b"), 0700);
    files::write(folder / "kept", "kept");
    EXPECT_TRUE(failureOf([&] { files::createFolder(folder / "kept"); }));
    EXPECT_TRUE(failureOf([&] { files::createFolder(folder / "kept/below"); }));
    std::filesystem::create_symlink("nowhere", folder / "disk"); // like a link to a disk that isn't mounted
    EXPECT_EQ(failureOf([&] { files::createFolder(folder / "disk/below"); }), FileError::Case::notFound);
    std::filesystem::create_directory_symlink(folder.path(), folder / "a/b/up");
    EXPECT_TRUE(files::remove(folder / "a"));
    EXPECT_FALSE(files::remove(folder / "a"));
    EXPECT_EQ(files::readIfPresent(folder / "kept"), "kept");
    EXPECT_EQ(files::readIfPresent(folder / "a/b"), std::nullopt);
    EXPECT_EQ(failureOf([&] { files::readIfPresent(folder.path()); }), FileError::Case::isAFolder);
}

TEST(Files, OnlyFilesThatMayRunAreExecutable) {
    TemporaryFolder folder;
    files::write(folder / "tool", "");
    EXPECT_FALSE(files::isExecutable(folder / "tool"));
    std::filesystem::permissions(folder / "tool", std::filesystem::perms::owner_all);
    std::filesystem::create_symlink("tool", folder / "link");
    EXPECT_TRUE(files::isExecutable(folder / "link"));
    EXPECT_FALSE(files::isExecutable(folder.path()));
    EXPECT_FALSE(files::isExecutable(folder / "missing"));
}

TEST(Files, WalksParentsFirstAndCanSkipFolders) {
    TemporaryFolder folder;
    for (const char* name : {"b/x/deep", "b/y", "a/z", "c"}) files::createFolder(folder / name);
    std::filesystem::create_directory_symlink("b", folder / "a/link");
    std::vector<std::string> seen;
    files::walk(folder.path(), [&](const Path& path, const files::Info&) {
        const std::string name = path.lexically_relative(folder.path());
        seen.push_back(name);
        if (name == "b/x") return files::Walk::skip;
        if (name == "b/y") return files::Walk::stop;
        return files::Walk::into;
    });
    EXPECT_THAT(seen, ElementsAre("a", "a/link", "a/z", "b", "b/x", "b/y"));
}

TEST(Files, RejectsPathsOutsideTheFolder) {
    EXPECT_EQ(files::joinedSafely("/m", "a/..b/c.bin"), Path("/m/a/..b/c.bin"));
    for (std::string_view name : std::initializer_list<std::string_view>{
             "", "/etc/passwd", "..", "a/../../b", "a//b", "a/", "./a", "a/.", "\0a"sv, "a\0/.."sv})
        EXPECT_FALSE(files::joinedSafely("/m", name)) << name;
}

TEST(File, KeepsPositionSizeAndEnd) {
    TemporaryFolder folder;
    Path path = folder / "f";
    File file(path, File::Mode::create);
    file.write("0123456789");
    file.seek(2);
    file.write("ab");
    file.truncate(6); // leaves "01ab45"
    File(path, File::Mode::append).write("end");
    File(path, File::Mode::write).write("S");
    EXPECT_EQ(file.size(), 9u);
    char buffer[20];
    File reader(path, File::Mode::read);
    EXPECT_EQ(std::string(buffer, reader.read(buffer, sizeof buffer)), "S1ab45end");
    EXPECT_EQ(reader.read(buffer, sizeof buffer), 0u);
    EXPECT_EQ(files::read("/proc/self/comm").back(), '\n'); // reports a size of 0 bytes
    file.close();
    EXPECT_TRUE(failureOf([&] { file.write("x"); }));
}

TEST(File, EmptyFilesCanBeMapped) {
    TemporaryFolder folder;
    files::write(folder / "empty", "");
    EXPECT_EQ(MemoryMap(folder / "empty").text(), "");
    EXPECT_EQ(failureOf([&] { MemoryMap map(folder.path()); }), FileError::Case::isAFolder);
}

TEST(FileLock, IsHeldByOneAtATime) {
    TemporaryFolder folder;
    Path path = folder / "lock";
    std::optional<FileLock> first(path);
    const auto isFree = [&] {
        try {
            FileLock(path, [] { throw std::runtime_error("held"); });
            return true;
        } catch (const std::runtime_error&) {
            return false;
        }
    };
    EXPECT_FALSE(isFree());
    const auto releaseFirst = [&] { first.reset(); };
    std::optional<FileLock> second(std::in_place, path, /*beforeRetry=*/releaseFirst, /*pollSeconds=*/0.001);
    EXPECT_FALSE(isFree());
    second.reset();
    EXPECT_TRUE(isFree());
}
