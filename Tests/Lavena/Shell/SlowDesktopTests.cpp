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

/// The real program on a private desktop, with a display, sound and a panel. The tests operate its windows as
/// a blind user does, by names and texts alone. They are slow because calls take as long as real ones.
class SlowDesktopTests : public testing::Test {
protected:
    SlowDesktopTests() {
        platform::files::write(lavena.data / "settings.json", R"({"speechModel": "mini", "language": "en",
            "onboardingDone": true, "autoRecord": true, "allowLocalPrograms": true, "chatEngine": "claude-code"})");
        // An AI program that answers every question in the same way.
        test::program(lavena.home / ".local/bin/claude", "cat >" + receivedQuestion.string() + R"(
echo '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":"Five days."}}}')");
        // XDG_RUNTIME_DIR must be closed to other users.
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
    /// Lets Zoom use the microphone, as in a call. The call ends with the returned program.
    std::unique_ptr<test::PrivateSoundServer::Program> startCall() { return sound.record("zoom"); }
    static std::string errors(ChildProcess& program) {
        std::string text(10'000, 0);
        text.resize(program.readErrors(text.data(), text.size()));
        return text;
    }
    static std::vector<float> recordedMeeting() {
        return lavena::AudioFileReader::samples(test::resources() / "voices-mini/meetings/meeting1.flac");
    }

    std::optional<test::VirtualDisplay> display{std::in_place};
    const test::PrivateSessionBus bus;
    test::PrivateSoundServer sound;
    QApplication& application = test::offscreenApplication();
    const test::ScreenReader reader;
    test::Panel panel;
    test::InstalledProgram lavena{LAVENA};
    const platform::Path receivedQuestion = lavena.home / "question"; ///< what the AI program was sent
};

TEST_F(SlowDesktopTests, TranscribesACallAnswersAQuestionAndKeepsTheTranscript) {
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    auto program = start();
    EXPECT_EQ(panel.toolTip(), "Lavena");

    {
        const auto call = startCall();
        waitForText("Stop transcription");
        EXPECT_TRUE(panel.menu().contains("Stop transcription"));
        const auto voices = sound.play(recordedMeeting(), 16'000, "zoom");
        waitForText("We have five days.");
        microphone->feed(
            lavena::AudioFileReader::samples(test::resources() / "speech-mini/speech/en-report.wav"));
        waitForText("Please finish the report next week.");
        voices->wait();
    }
    waitForText("Start transcription");
    waitForText("Speaker 2");
    EXPECT_THAT(reader.text(), AllOf(HasSubstr("Speaker 1"), HasSubstr("Me")));

    EXPECT_TRUE(reader.type("Ask a question about the meeting", "How long do we have?"));
    EXPECT_TRUE(reader.press("Send"));
    waitForText("Five days.\n");
    EXPECT_THAT(platform::files::read(receivedQuestion),
                AllOf(HasSubstr("We have five days."), HasSubstr("How long do we have?")));

    panel.choose("Quit Lavena");
    EXPECT_EQ(program->waitFor(60), ChildProcess::Exit());
    EXPECT_EQ(reader.text().find("Speaker"), std::string::npos);
    program = std::make_unique<ChildProcess>(lavena.options({}));
    waitForText("Speaker 2");
    EXPECT_THAT(reader.text(),
                AllOf(HasSubstr("We have five days."), HasSubstr("Please finish the report next week.")));
}

/// Some desktops remove the display at the end of a session. On KDE, the display server may also have
/// crashed. A new one then follows, so Lavena starts again.
TEST_F(SlowDesktopTests, KeepsTheTranscriptWhenTheDisplayIsLost) {
    // Combines two desktops: GNOME's GTK ends a program that has lost its display, and KDE sets the variable
    // that makes Lavena start again.
    lavena.environment["XDG_CURRENT_DESKTOP"] = "GNOME";
    lavena.environment["QT_WAYLAND_RECONNECT"] = "1";
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    const auto program = start();
    const auto call = startCall();
    waitForText("Stop transcription");
    auto voices = recordedMeeting();
    voices.resize(11 * 16'000); // the display is lost in the middle of the meeting
    sound.play(voices, 16'000, "zoom")->wait();
    display.reset();
    EXPECT_EQ(program->waitFor(60), (ChildProcess::Exit{1, 0}));
    EXPECT_THAT(errors(*program), HasSubstr("Lavena needs a display."))
        << "Lavena must have started again, which fails without a new display";

    lavena::TranscriptStore store(lavena.data / "lavena.sqlite");
    const auto meeting = store.meetings(/*limit=*/1).at(0);
    EXPECT_TRUE(meeting.endedAt);
    std::string said;
    for (const auto& segment : store.segments(meeting.id)) said += segment.text + " ";
    EXPECT_THAT(said, HasSubstr("Please call Peter")); // the last words before the loss
}

/// The user quits, and then the session ends. If Lavena started again, the next display that it found would
/// be that of another session, where it would appear unasked.
TEST_F(SlowDesktopTests, DoesNotRestartIfTheDisplayIsLostWhileQuitting) {
    lavena.environment["QT_WAYLAND_RECONNECT"] = "1"; // usually makes Lavena start again
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    const auto program = start();
    const auto call = startCall();
    waitForText("Stop transcription");
    // Another program writes to the database, so Lavena has to wait before it can save everything and end.
    lavena::Database otherProgram(lavena.data / "lavena.sqlite", /*readOnly=*/false);
    otherProgram.execute("PRAGMA busy_timeout=60000; BEGIN IMMEDIATE");
    panel.choose("Quit Lavena");
    waitFor("the question", [&] { return reader.press("Stop and quit"); });
    waitForText("Finishing transcription");
    display.reset();
    otherProgram.execute("COMMIT");
    EXPECT_TRUE(program->waitFor(60));
    // If it had started again, it would have failed with this message.
    EXPECT_THAT(errors(*program), testing::Not(HasSubstr("Lavena needs a display.")));
}

/// At a logout, Lavena asks whether to stop the recording. If the user cancels the logout, the recording goes
/// on, and the question must disappear.
TEST_F(SlowDesktopTests, CancelledLogoutClosesTheQuestion) {
    test::PrivateSessionManager manager;
    const auto microphone = sound.plugInMicrophone("desk", 16'000);
    const auto program = start();
    const auto call = startCall();
    waitForText("Stop transcription");
    manager.send("end");
    waitForText("Stop and quit");
    manager.send("cancel");
    waitFor("the end of the question",
            [&] { return reader.text().find("Stop and quit") == std::string::npos; });
    EXPECT_TRUE(panel.menu().contains("Stop transcription"));
}

} // namespace
