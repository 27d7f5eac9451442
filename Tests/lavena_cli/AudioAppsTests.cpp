#include "Tests/Support/PrivateSoundServer.h"
#include "Tests/lavena_cli/Program.h"
#include "lavena_cli/AudioApps.h"

#include <gmock/gmock.h>

using testing::MatchesRegex;

namespace {

// Parts of the Polish output, for programs that only record and for those that only play.
const std::string onlyRecords = "mikrofon=tak dźwięk=nie", onlyPlays = "mikrofon=nie dźwięk=tak";

TEST(AudioAppsTests, ListsProgramsThatUseSound) {
    const std::string nobody = "(żadna aplikacja nie używa teraz mikrofonu ani nie odtwarza dźwięku)";
    const std::string isIgnored = "(pomijana)"; // as it can't be identified
    const std::pair<std::vector<lavena::AudioClientActivity>, std::string> cases[] = {
        {{}, nobody},
        {{{.bundleID = "idle", .pid = 3}}, nobody},
        {{{.input = true}}, "?  " + onlyRecords + "  " + isIgnored},
        {{{.bundleID = "us.zoom.xos", .pid = 7, .input = true},
          {.bundleID = "org.x.helper", .appBundleID = "org.x", .appName = "X", .output = true}},
         "pid 7  us.zoom.xos  " + onlyRecords + " → Zoom [zoom]\n" + "org.x.helper  " + onlyPlays +
             " → X [org.x]"},
    };
    for (const auto& [activities, listing] : cases) EXPECT_EQ(lavena::cli::describe(activities), listing);
}

TEST(AudioAppsTests, WatchReportsTheStartOfACall) {
    test::PrivateSoundServer server;
    const auto microphone = server.plugInMicrophone();
    const auto call = server.record("zoom");
    const test::Program program;
    platform::ChildProcess watch(program.options({"audio-apps", "--watch"}));
    const std::string event = "zdarzenie";
    std::string output;
    char buffer[4096];
    while (output.find(event) == output.npos) {
        const std::size_t count = watch.readOutput(buffer, sizeof buffer);
        ASSERT_GT(count, 0u) << output;
        output.append(buffer, count);
    }
    const std::string time = "\\[[0-9]{4}-[0-9-]+T[0-9:]+Z\\]";
    const std::string listing = "pid [0-9]+  us.zoom.xos  " + onlyRecords + " → Zoom \\[zoom\\]";
    const std::string start = event + ": started\\(appId: \"zoom\"\\)";
    EXPECT_THAT(output, MatchesRegex(time + "\n" + listing + "\n" + time + " " + start + "\n"));
}

} // namespace
