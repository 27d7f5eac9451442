#include "LavenaCore/Assistant/CLILocator.h"

#include "Tests/Support/Environment.h"
#include "Tests/Support/Script.h"

#include <gmock/gmock.h>

using namespace lavena;
using platform::TemporaryFolder;
using test::ScopedEnvironment;

namespace {

const std::string usualPath = "/opt/homebrew/bin:/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin";

/// Returns the PATH that is read from a login shell. The script stands in for the shell.
std::string searchPathFromShell(std::string_view script) {
    const TemporaryFolder folder;
    const ScopedEnvironment shell("SHELL", test::program(folder / "shell", script).native());
    return CLILocator::readShellPath();
}

TEST(CLILocatorTests, ReadsTheSearchPathFromTheLoginShell) {
    // Like a shell that reads the user's profile, and then runs the command after "-lc".
    EXPECT_EQ(searchPathFromShell(R"(PATH=/from/profile; [ "$1" = -lc ] && eval "$2")"),
              "/from/profile:" + usualPath);
    const std::string much(200'000, 'x'); // more than a pipe holds
    EXPECT_EQ(searchPathFromShell("head -c 200000 /dev/zero | tr '\\0' x"), much + ":" + usualPath);
    // The profile may print something before the path or clear the screen. What follows the path spoils only
    // its last folder.
    EXPECT_EQ(searchPathFromShell("echo Now using node v20; printf /node:/bin"), "/node:/bin:" + usualPath);
    EXPECT_EQ(searchPathFromShell(R"(printf '\033[H\033[2J'; printf /node:/bin)"), "/node:/bin:" + usualPath);
    EXPECT_THAT(searchPathFromShell("printf /node:/bin; echo Good; echo bye"), testing::StartsWith("/node:"));
    EXPECT_EQ(searchPathFromShell("exit 0"), usualPath);
    EXPECT_EQ(searchPathFromShell("printf '\\377'"), usualPath) << "invalid UTF-8";
    const ScopedEnvironment shell("SHELL", "/missing");
    EXPECT_EQ(CLILocator::readShellPath(), usualPath);
}

TEST(CLILocatorTests, IgnoresBackgroundProcessesOfTheProfile) {
    const TemporaryFolder folder;
    const std::string note = (folder / "pid").native();
    EXPECT_EQ(searchPathFromShell("sleep 1000 & echo $! > " + note + "; printf /a"), "/a:" + usualPath);
    std::system(("kill $(cat " + note + ")").c_str());
}

TEST(CLILocatorTests, StopsAShellThatHangs) {
    EXPECT_EQ(searchPathFromShell("printf /a; exec sleep 1000"), usualPath);
}

TEST(CLILocatorTests, FindsTheFirstProgramThatCanRun) {
    const TemporaryFolder folder;
    const ScopedEnvironment home("HOME", (folder / "home").native());
    const std::string path =
        (folder / "a").native() + "::" + (folder / "b").native() + ":" + (folder / "c").native();
    platform::files::createFolder(folder / "a/lavena-tool");
    platform::files::createFolder(folder / "b");
    platform::files::write(folder / "b/lavena-tool", "no right to run it");
    EXPECT_EQ(CLILocator::find("lavena-tool", path), std::nullopt);
    test::program(folder / "home/.nvm/versions/node/v9.1.0/bin/lavena-tool", "");
    const auto ofNode = test::program(folder / "home/.nvm/versions/node/v22.0.0/bin/lavena-tool", "");
    EXPECT_EQ(CLILocator::find("lavena-tool", path), ofNode);
    const auto atHome = test::program(folder / "home/.bun/bin/lavena-tool", "");
    EXPECT_EQ(CLILocator::find("lavena-tool", path), atHome);
    EXPECT_EQ(CLILocator::find("lavena-tool", ""), atHome);
    const auto onPath = test::program(folder / "c/lavena-tool", "");
    EXPECT_EQ(CLILocator::find("lavena-tool", path), onPath);
}

} // namespace
