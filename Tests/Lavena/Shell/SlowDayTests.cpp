#include "LavenaAudio/AudioFileReader.h"
#include "LavenaCore/Storage/Database.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "Tests/Lavena/OffscreenApplication.h"
#include "Tests/Lavena/Panel.h"
#include "Tests/Lavena/ScreenReader.h"
#include "Tests/Support/InstalledProgram.h"
#include "Tests/Support/PrivateSessionBus.h"
#include "Tests/Support/PrivateSessionManager.h"
#include "Tests/Support/PrivateSoundServer.h"
#include "Tests/Support/Script.h"
#include "Tests/Support/VirtualDisplay.h"

#include <gmock/gmock.h>

using platform::ChildProcess;
using testing::AllOf;
using testing::HasSubstr;

namespace {

/// A user's desktop on which the real program runs. The test operates and reads it by names and texts alone.
class SlowDayTests : public testing::Test {
protected:
    SlowDayTests() {
        platform::files::write(lavena.data / "settings.json", R"({"speechModel": "mini", "language": "en",
            "onboardingDone": true, "autoRecord": true, "allowLocalPrograms": true, "chatEngine": "claude-code"})");
        test::program(lavena.home / ".local/bin/claude", "cat >" + asked.string() + R"(
echo '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":"Five days."}}}')");
        std::filesystem::permissions(lavena.home.path(), std::filesystem::perms::owner_all);
        lavena.environment = {{"QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1"},
                              {"XDG_RUNTIME_DIR", lavena.home.path().string()},
                              {"LANG", "en_US.UTF-8"}};
    }

    void waitFor(const std::string& event, const std::function<bool()>& hasHappened) {
        test::waitUntil(event, [&] {
            application.processEvents(); // the panel answers on this thread
            return hasHappened();
        });
    }
    void waitForText(const std::string& text) {
        waitFor("\"" + text + "\" in the window",
                [&] { return reader.text().find(text) != std::string::npos; });
    }

    /// Starts the program and waits until it can transcribe.
    std::unique_ptr<ChildProcess> start() {
        auto program = std::make_unique<ChildProcess>(lavena.options({}));
        waitFor("the icon", [&] { return panel.hasIcon(); });
        waitFor("the speech model", [&] {
            return !panel.menu().contains("Preparing the model. The first time this can take a few minutes.");
        });
        return program;
    }

    std::optional<test::VirtualDisplay> display{std::in_place};
    const test::PrivateSessionBus bus;
    test::PrivateSoundServer sound;
    QApplication& application = test::offscreenApplication();
    const test::ScreenReader reader;
    test::Panel panel;
    test::InstalledProgram lavena{LAVENA};
    const platform::Path asked = lavena.home / "asked";
};

TEST_F(SlowDayTests, TranscribesACallAnswersAQuestionAndKeepsTheTranscript) {
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    auto program = start();
    EXPECT_EQ(panel.toolTip(), "Lavena");

    {
        const auto call = sound.record("zoom");
        waitForText("Stop transcription");
        EXPECT_TRUE(panel.menu().contains("Stop transcription"));
        const auto voices = sound.play(
            lavena::AudioFileReader::samples(test::resources() / "voices-mini/meetings/meeting1.flac"),
            16'000, "zoom");
        waitForText("We have five days.");
        microphone->feed(
            lavena::AudioFileReader::samples(test::resources() / "speech-mini/speech/en-report.wav"));
        waitForText("Please finish the report next week.");
        voices->wait();
    }
    waitForText("Start transcription");
    waitForText("Speaker 2");
    const std::string seen = reader.text();
    EXPECT_THAT(seen, AllOf(HasSubstr("Speaker 1"), HasSubstr("Me")));

    EXPECT_TRUE(reader.type("Ask a question about the meeting", "How long do we have?"));
    EXPECT_TRUE(reader.press("Send"));
    waitForText("Five days.\n");
    EXPECT_THAT(platform::files::read(asked),
                AllOf(HasSubstr("We have five days."), HasSubstr("How long do we have?")));

    panel.choose("Quit Lavena");
    EXPECT_EQ(program->waitFor(60), ChildProcess::Exit());
    EXPECT_EQ(reader.text().find("Speaker"), std::string::npos);
    program = std::make_unique<ChildProcess>(lavena.options({}));
    waitForText("Speaker 2");
    EXPECT_THAT(reader.text(),
                AllOf(HasSubstr("We have five days."), HasSubstr("Please finish the report next week.")));
}

/// Some desktops remove the display at the end of a session. KDE's may only have crashed, and come back.
TEST_F(SlowDayTests, KeepsTheTranscriptWhenTheDisplayIsLost) {
    lavena.environment["XDG_CURRENT_DESKTOP"] = "GNOME"; // GTK loses the display there as well
    lavena.environment["QT_WAYLAND_RECONNECT"] = "1";
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    const auto program = start();
    const auto call = sound.record("zoom");
    waitForText("Stop transcription");
    auto voices = lavena::AudioFileReader::samples(test::resources() / "voices-mini/meetings/meeting1.flac");
    voices.resize(11 * 16'000);
    sound.play(voices, 16'000, "zoom")->wait();
    display.reset();
    EXPECT_EQ(program->waitFor(60), (ChildProcess::Exit{1, 0}));
    std::string errors(10'000, 0);
    errors.resize(program->readErrors(errors.data(), errors.size()));
    EXPECT_THAT(errors, HasSubstr("Lavena needs a display.")) << "it looks for the next one";

    lavena::TranscriptStore store(lavena.data / "lavena.sqlite");
    const auto meeting = store.meetings(1).at(0);
    EXPECT_TRUE(meeting.endedAt);
    std::string said;
    for (const auto& segment : store.segments(meeting.id)) said += segment.text + " ";
    EXPECT_THAT(said, HasSubstr("Please call Peter")); // the last words
}

/// After logging out of KDE and in again, the user has another display before the program has ended.
TEST_F(SlowDayTests, DoesNotRestartIfTheDisplayIsLostWhileQuitting) {
    lavena.environment["QT_WAYLAND_RECONNECT"] = "1";
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    const auto program = start();
    const auto call = sound.record("zoom");
    waitForText("Stop transcription");
    lavena::Database disk(lavena.data / "lavena.sqlite", false);
    disk.execute("PRAGMA busy_timeout=60000; BEGIN IMMEDIATE"); // delays the end by seconds
    panel.choose("Quit Lavena");
    waitFor("the question", [&] { return reader.press("Stop and quit"); });
    waitForText("Finishing transcription");
    display.reset();
    disk.execute("COMMIT");
    EXPECT_TRUE(program->waitFor(60));
    std::string errors(10'000, 0);
    errors.resize(program->readErrors(errors.data(), errors.size()));
    EXPECT_THAT(errors, testing::Not(HasSubstr("Lavena needs a display.")));
}

/// Otherwise, Lavena would quit after the call, although the session goes on.
TEST_F(SlowDayTests, CancelledLogoutClosesTheQuestion) {
    test::PrivateSessionManager manager;
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    const auto program = start();
    const auto call = sound.record("zoom");
    waitForText("Stop transcription");
    manager.send("end");
    waitForText("Stop and quit");
    manager.send("cancel");
    waitFor("the end of the question",
            [&] { return reader.text().find("Stop and quit") == std::string::npos; });
    EXPECT_TRUE(panel.menu().contains("Stop transcription"));
}

} // namespace
