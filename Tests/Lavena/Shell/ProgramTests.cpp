#include "LavenaCore/Storage/TranscriptStore.h"
#include "Tests/Support/InstalledProgram.h"
#include "Tests/Support/Server.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using platform::ChildProcess;
using testing::ElementsAre;

namespace {

/// The real program, on an invisible screen and without a tray.
class ProgramTests : public testing::Test {
protected:
    ProgramTests() {
        program.environment = {{"QT_QPA_PLATFORM", "offscreen"},
                               {"QT_QPA_PLATFORMTHEME", ""}, // GNOME's needs a display
                               {"XDG_RUNTIME_DIR", program.home.path().string()},
                               {"XDG_CONFIG_HOME", (program.home / "config").string()},
                               {"LANG", "en_US.UTF-8"},
                               {"DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere"},
                               {"PULSE_SERVER", "unix:/nowhere"}};
        // XDG_RUNTIME_DIR must be closed to other users.
        std::filesystem::permissions(program.home.path(), std::filesystem::perms::owner_all);
    }

    test::InstalledProgram program{LAVENA};
};

TEST_F(ProgramTests, SecondStartShowsTheFirstInstance) {
    ChildProcess first(program.options({}));
    test::waitUntil("the first copy",
                    [&] { return platform::files::exists(program.home / "lavena.socket"); });
    const auto second = platform::run(program.options({}), "", 60);
    EXPECT_EQ(second.exit.code, 0);
    EXPECT_THAT(second.errors,
                testing::EndsWith(fmt::format("Lavena is already running (pid {}, {}); showing it instead.\n",
                                              first.id(), LAVENA)));

    // The first instance runs from a build folder, and so never makes itself start at login. An installed
    // program does that, even if it only shows the first instance.
    auto installed = program.options({});
    installed.program = program.home / "usr/bin/Lavena";
    const platform::Path entry = "local.lavena.Lavena.desktop",
                         menu = program.home / "usr/share/applications";
    platform::files::createFolder(installed.program.parent_path());
    platform::files::createFolder(menu);
    platform::files::copy(LAVENA, installed.program);
    platform::files::copy(test::resources() / "desktop" / entry, menu / entry);
    EXPECT_EQ(platform::run(installed, "", 60).exit.code, 0);
    EXPECT_TRUE(platform::files::exists(program.home / "config/autostart" / entry));

    first.terminate();
    EXPECT_EQ(first.waitFor(60), (ChildProcess::Exit{0, 0}));
}

TEST_F(ProgramTests, TakesPicturesOfTheFirstRun) {
    const auto pictures = program.home / "pictures";
    platform::files::createFolder(pictures);
    program.environment["LAVENA_SNAPSHOT_DIR"] = pictures;
    EXPECT_EQ(platform::run(program.options({}), "", 60).exit.code, 0);
    std::vector<std::string> names;
    for (const auto& picture : platform::files::list(pictures)) {
        names.push_back(picture.filename());
        EXPECT_GT(file_size(picture), 1000u);
    }
    std::ranges::sort(names);
    EXPECT_THAT(names, ElementsAre("onboarding.png", "setup-assistant.png", "setup-files.png",
                                   "setup-general.png", "setup-recording.png"));
}

} // namespace
