#include "Platform/Audio/AudioProcesses.h"
#include "Platform/Audio/Applications.h"
#include "Platform/System/Files.h"
#include "Tests/Support/BothSoundServers.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

namespace {

using platform::Application;
using platform::AudioProcess;
using platform::audioProcesses;
using testing::UnorderedElementsAre;

/// Looks up an application by the name of its executable or its package. Knows only Zoom.
std::optional<Application> lookUp(const std::string& name) {
    if (name == "zoom" || name == "zoom-client") return Application{"us.zoom.xos", "Zoom"};
    return std::nullopt;
}

class AudioProcessesTest : public testing::TestWithParam<test::PrivateSoundServer::Kind> {};

TEST_P(AudioProcessesTest, ListsRecordingAndPlayingProcesses) {
    test::PrivateSoundServer server(GetParam());
    EXPECT_TRUE(audioProcesses(lookUp).empty());

    const auto microphone = server.plugInMicrophone();
    const auto zoom = server.record("zoom");
    const auto browser = server.play(std::vector<float>(16000 * 60), 16000, "Firefox");
    const auto meter = server.record("meter", "output.monitor"); // records no microphone, so it isn't `input`
    EXPECT_THAT(
        audioProcesses(lookUp),
        UnorderedElementsAre(AudioProcess{.pid = zoom->pid(), .identifier = "us.zoom.xos", .input = true},
                             AudioProcess{.pid = browser->pid(), .identifier = "Firefox", .output = true},
                             AudioProcess{.pid = meter->pid(), .identifier = "meter"}));
    EXPECT_EQ(platform::applicationOfProcess(zoom->pid(), lookUp), (Application{"us.zoom.xos", "Zoom"}));
    EXPECT_EQ(platform::applicationOfProcess(meter->pid(), lookUp), std::nullopt);

    server.crash();
    EXPECT_TRUE(audioProcesses(lookUp).empty());
}

ON_BOTH_SOUND_SERVERS(AudioProcessesTest);

TEST(ApplicationsTest, AreFoundByTheirExecutable) {
    platform::TemporaryFolder data;
    platform::files::createFolder(data / "applications");
    const auto entry = [&](const std::string& name, const std::string& content) {
        platform::files::write(data.path() / "applications" / name, "[Desktop Entry]\n" + content);
    };
    entry("org.example.Recorder.desktop",
          "Name=Sound Recorder\nExec=env LANGUAGE=pl /usr/bin/recorder --new %U\n");
    entry("talk-beta.desktop", "Name=Small Talk\nExec=\"/opt/Small Talk/talk\" %U\n");
    entry("org.example.Notes.desktop", "Name=Notes\nExec=/usr/bin/python3.11 -u /opt/notes.py %U\n");
    entry("org.example.Helper.desktop", "Name=Helper\nNoDisplay=true\nExec=helper\n");
    const auto flatpak = data / "own/flatpak/exports/share/applications";
    platform::files::createFolder(flatpak);
    platform::files::write(flatpak / "org.example.Package.desktop", "[Desktop Entry]\nName=Package\n");
    const test::ScopedEnvironment own("XDG_DATA_HOME", (data / "own").string()),
        shared("XDG_DATA_DIRS", "/none:" + data.path().string());

    const auto applicationOfExecutable = [](const char* path,
                                            const std::vector<std::string>& arguments = {}) {
        return platform::applicationOfExecutable(path, arguments, lookUp);
    };
    EXPECT_EQ(applicationOfExecutable("/usr/lib/recorder/recorder"),
              (Application{"org.example.Recorder", "Sound Recorder"}));
    EXPECT_EQ(applicationOfExecutable("/opt/Small Talk/talk"), (Application{"talk-beta", "Small Talk"}));
    EXPECT_EQ(applicationOfExecutable("/usr/bin/helper"), std::nullopt); // hidden from the menu
    EXPECT_EQ(applicationOfExecutable("/usr/bin/pacat"), std::nullopt);  // without an entry
    // A script is recognised by its path, as its process runs an interpreter.
    EXPECT_EQ(applicationOfExecutable("/usr/bin/python3.11", {"python3", "/opt/notes.py", "a.txt"}),
              (Application{"org.example.Notes", "Notes"}));
    EXPECT_EQ(applicationOfExecutable("/usr/bin/python3.11", {"python3", "/opt/other.py"}), std::nullopt);
    EXPECT_EQ(applicationOfExecutable("/usr/bin/python3.11", {"/usr/bin/python3", "-E", "/usr/bin/recorder"}),
              (Application{"org.example.Recorder", "Sound Recorder"}));

    EXPECT_EQ(applicationOfExecutable("org.example.Package"), // the name of a desktop entry works, too
              (Application{"org.example.Package", "Package"}));
    EXPECT_EQ(applicationOfExecutable(""), std::nullopt);
    for (const char* zoom : {"/opt/zoom/zoom", "/snap/zoom-client/7/app"})
        EXPECT_EQ(applicationOfExecutable(zoom), (Application{"us.zoom.xos", "Zoom"}));
    EXPECT_EQ(platform::applicationOfProcess(0, lookUp), std::nullopt);

    // Creates an AppImage, a folder with "AppRun" and a desktop entry. Returns the path of a program in it.
    const auto programInAppImage = [&](const std::string& name, const std::string& content) {
        const platform::Path image = data / name;
        platform::files::createFolder(image);
        platform::files::write(image / "AppRun", "");
        platform::files::write(image / (name + ".desktop"), "[Desktop Entry]\nExec=AppRun %U\n" + content);
        return (image / "usr/bin/one-file").string();
    };
    const auto meter = programInAppImage("meter", "Name=Meter\nTerminal=true\n"),
               meetings = programInAppImage("zoom-client", "Name=Meetings\n"),
               oneFileProgram = programInAppImage("org.example.OneFile", "Name=One File\n");
    EXPECT_EQ(applicationOfExecutable(meter.c_str()), std::nullopt);
    EXPECT_EQ(applicationOfExecutable(meetings.c_str()), (Application{"us.zoom.xos", "Zoom"}));
    const Application oneFile{"org.example.OneFile", "One File"};
    EXPECT_EQ(applicationOfExecutable(oneFileProgram.c_str()), oneFile);
    EXPECT_EQ(applicationOfExecutable("one-file", {oneFileProgram + " --type=utility"}), oneFile)
        << "the process hides its path";

    for (const auto& [name, content] : {std::pair{"zoom-client.desktop", "Name=Zoom\n"},
                                        {"meetings.desktop", "Name=Meetings\nExec=/usr/bin/zoom %u\n"}}) {
        EXPECT_THAT(platform::installedApplications(lookUp), testing::IsEmpty());
        entry(name, content);
        EXPECT_THAT(platform::installedApplications(lookUp), testing::ElementsAre("us.zoom.xos"));
        platform::files::remove(data.path() / "applications" / name);
    }
}

} // namespace
