#include "Tests/Support/PrivateSoundServer.h"
#include "Tests/lavena_cli/Program.h"
#include "lavena_cli/AudioApps.h"

#include <gmock/gmock.h>

using testing::MatchesRegex;

namespace {

TEST(AudioAppsTests, ListsProgramsThatUseSound) {
    const std::string nobody = "(żadna aplikacja nie używa teraz mikrofonu ani nie odtwarza dźwięku)";
    const std::pair<std::vector<lavena::AudioClientActivity>, std::string> cases[] = {
        {{}, nobody},
        {{{.bundleID = "idle", .pid = 3}}, nobody},
        {{{.input = true}}, "?  mikrofon=tak dźwięk=nie  (pomijana)"},
        {{{.bundleID = "us.zoom.xos", .pid = 7, .input = true},
          {.bundleID = "org.x.helper", .appBundleID = "org.x", .appName = "X", .output = true}},
         "pid 7  us.zoom.xos  mikrofon=tak dźwięk=nie → Zoom [zoom]\n"
         "org.x.helper  mikrofon=nie dźwięk=tak → X [org.x]"},
    };
    for (const auto& [activities, listing] : cases) EXPECT_EQ(lavena::cli::describe(activities), listing);
}

/// Also checks that watching ends when nobody reads any more, even if there is nothing new to print.
TEST(AudioAppsTests, WatchReportsTheStartOfACall) {
    test::PrivateSoundServer server;
    const auto microphone = server.plugInMicrophone();
    const auto call = server.record("zoom");
    const test::Program program;
    platform::ChildProcess watch(program.options({"audio-apps", "--watch"}));
    std::string output;
    char buffer[4096];
    while (output.find("zdarzenie") == output.npos) {
        const std::size_t count = watch.readOutput(buffer, sizeof buffer);
        ASSERT_GT(count, 0u) << output;
        output.append(buffer, count);
    }
    EXPECT_THAT(
        output,
        MatchesRegex("\\[[0-9]{4}-[0-9-]+T[0-9:]+Z\\]\npid [0-9]+  us.zoom.xos  mikrofon=tak dźwięk=nie → "
                     "Zoom \\[zoom\\]\n\\[[0-9]{4}-[0-9-]+T[0-9:]+Z\\] zdarzenie: "
                     "started\\(appId: \"zoom\"\\)\n"));
    watch.stopPipes();
}

} // namespace
