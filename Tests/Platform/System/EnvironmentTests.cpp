#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Host.h"
#include "Tests/Support/Environment.h"

#include <atomic>
#include <cstdlib>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

using namespace platform;
using test::ScopedEnvironment;

TEST(Environment, MayChangeWhileOthersRead) {
    std::atomic<bool> done = false;
    std::thread reader([&] {
        while (!done) {
            auto value = environment::get("LAVENA_TEST");
            ASSERT_TRUE(!value || value->size() == 100) << *value;
            environment::all();
            std::getenv("LAVENA_TEST"); // as libraries do
        }
    });
    for (int i = 0; i < 500; ++i) ScopedEnvironment scoped("LAVENA_TEST", std::string(100, 'a'));
    done = true;
    reader.join();
    EXPECT_FALSE(environment::get("LAVENA_TEST"));

    ScopedEnvironment outer("LAVENA_TEST", "a=b");
    {
        ScopedEnvironment inner("LAVENA_TEST", std::nullopt);
        EXPECT_EQ(environment::all().count("LAVENA_TEST"), 0u);
    }
    EXPECT_EQ(environment::get("LAVENA_TEST"), "a=b");
    EXPECT_STREQ(std::getenv("LAVENA_TEST"), "a=b");
    EXPECT_FALSE(environment::get("LAVENA_TES"));
}

TEST(Folders, FollowTheXdgRules) {
    TemporaryFolder folder;
    const Path home = folder.path();
    ScopedEnvironment variables[] = {{"HOME", home.string()},
                                     {"XDG_DATA_HOME", "relative/is/ignored"},
                                     {"XDG_CACHE_HOME", "/elsewhere"},
                                     {"XDG_RUNTIME_DIR", home.string()},
                                     {"XDG_CONFIG_HOME", std::nullopt}};
    EXPECT_EQ(folders::applicationSupport(), home / ".local/share");
    EXPECT_EQ(folders::caches(), "/elsewhere");
    EXPECT_EQ(folders::runtime(), home);
    // After "su", XDG_RUNTIME_DIR still names the previous user's folder. That folder mustn't be used, even
    // if it's writable.
    Path othersFolder = "/tmp"; // belongs to root
    if (getuid() == 0) {
        othersFolder = home / "others";
        files::createFolder(othersFolder);
        ASSERT_EQ(chown(othersFolder.c_str(), 1, 1), 0);
    }
    environment::set("XDG_RUNTIME_DIR", othersFolder.string());
    EXPECT_NE(folders::runtime(), othersFolder);
    EXPECT_EQ(files::expandingTilde("~/a"), (home / "a").string());
    EXPECT_EQ(files::expandingTilde("~user/a"), "~user/a");

    EXPECT_EQ(folders::documents(), home / "Documents");
    files::createFolder(home / ".config");
    const std::pair<const char*, Path> cases[] = {
        {"# XDG_DOCUMENTS_DIR=\"/no\"\nXDG_DOCUMENTS_DIR=\"$HOME/Moje \\\"dokumenty\\\"\"\n",
         home / "Moje \"dokumenty\""},
        {"XDG_DOCUMENTS_DIR=\"/data/docs\"", "/data/docs"},
        {"XDG_DOCUMENTS_DIR=\"relative\"\nXDG_MUSIC_DIR=\"/music\"\n", home / "Documents"},
    };
    for (auto& [content, expected] : cases) {
        files::write(home / ".config/user-dirs.dirs", content);
        EXPECT_EQ(folders::documents(), expected);
    }
}

TEST(Host, ReportsTheMemoryOfThisProcess) {
    const auto residentBefore = host::residentMemory(), footprintBefore = host::memoryFootprint();
    constexpr std::size_t blockSize = 64 << 20, most = blockSize / 4 * 3, little = blockSize / 4;
    {
        // Both numbers include memory that the process has allocated.
        const std::string block(blockSize, 'x');
        EXPECT_GT(host::residentMemory(), residentBefore + most);
        EXPECT_GT(host::memoryFootprint(), footprintBefore + most);

        // Only the resident memory includes mapped files.
        TemporaryFolder folder;
        files::write(folder / "file", block);
        const auto resident = host::residentMemory(), footprint = host::memoryFootprint();
        MemoryMap file(folder / "file");
        EXPECT_EQ(file.text(), block);
        EXPECT_GT(host::residentMemory(), resident + most);
        EXPECT_LT(host::memoryFootprint(), footprint + little);
    }
    EXPECT_GT(host::peakResidentMemory(), residentBefore + most);
    EXPECT_LT(host::peakResidentMemory(), host::physicalMemory());
    EXPECT_LT(host::availableMemory(), host::physicalMemory());
    EXPECT_GE(host::cores(), 1);
    EXPECT_GE(host::installedCores(), host::cores());
    EXPECT_EQ(files::info(folders::executable())->inode, files::info("/proc/self/exe")->inode);
}
