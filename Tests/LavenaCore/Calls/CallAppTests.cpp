#include "LavenaCore/Calls/AudioClientActivity.h"
#include "LavenaCore/Calls/CallApp.h"
#include "LavenaCore/Calls/CallAppDiscovery.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Text = std::optional<std::string>;

TEST(CallAppTests, FindsTheAppKeyOfAProcess) {
    const struct {
        std::string bundleID;
        Text appBundleID, key;
    } cases[] = {
        {"us.zoom.xos", {}, "zoom"},
        {"US.ZOOM.XOS.helper", {}, "zoom"},
        {"com.microsoft.teams2", {}, "teams"},
        {"com.microsoft.teamsters", {}, {}},
        {"com.apple.safari", {}, "browser"},
        {"", {}, {}},
        {"", "", {}},
        {"ZoomLauncher", "us.zoom.xos", "zoom"},
        {"recorder", "org.gnome.SoundRecorder", "org.gnome.SoundRecorder"},
        // Neither Lavena nor an unlisted application of Apple is for calls.
        {"x", "com.Apple.Voice", {}},
        {"x", "local.lavena.Lavena", {}},
    };
    for (const auto& [bundleID, appBundleID, key] : cases) {
        AudioClientActivity activity;
        activity.bundleID = bundleID;
        activity.appBundleID = appBundleID;
        EXPECT_EQ(CallApp::key(activity), key) << bundleID << " in " << appBundleID.value_or("none");
    }
}

TEST(CallAppTests, DiscoversAppsSeenInTwoPollsInARow) {
    const auto app = [](const char* id, Text name, bool records = true) {
        return AudioClientActivity{"", id, std::move(name), {}, /*input=*/records, /*output=*/true};
    };
    const auto talk = app("org.example.Talk", "Talk"), notes = app("org.example.Notes", {});
    CallAppDiscovery discovery;
    const std::vector<AudioClientActivity> all{talk,
                                               notes,
                                               app("us.zoom.xos", "Zoom"), // already in Lavena's own list
                                               app("org.example.Known", "Known"),
                                               app("org.example.Player", "Player", /*records=*/false),
                                               app("org.example.Talk", "Talk again")}; // the last name counts
    const std::set<std::string> known{"org.example.Known"};
    EXPECT_THAT(discovery.update(all, known), IsEmpty());
    EXPECT_THAT(discovery.update(all, known),
                ElementsAre(DiscoveredApp{"org.example.Notes", "org.example.Notes"},
                            DiscoveredApp{"org.example.Talk", "Talk again"}));
    EXPECT_THAT(discovery.update({notes}, known),
                ElementsAre(DiscoveredApp{"org.example.Notes", "org.example.Notes"}));
    EXPECT_THAT(discovery.update({talk}, known), IsEmpty());
}

} // namespace
