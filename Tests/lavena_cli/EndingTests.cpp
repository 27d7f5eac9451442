#include "Tests/lavena_cli/Program.h"

#include <csignal>
#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

class EndingTests : public testing::Test {
protected:
    /// Runs a shell command in which "$0" is lavena-cli.
    platform::ChildResult shell(const std::string& line) const {
        auto options = program.options({"-c", line, LAVENA_CLI});
        options.program = "/bin/sh";
        return platform::run(options, "", 120);
    }
    const test::Program program;
    const std::string recording = "'" + test::meetings + "/meeting1.flac'"; ///< quoted for the shell
};

TEST_F(EndingTests, StopsWhenTheOutputIsClosed) {
    const auto watch = shell("\"$0\" audio-apps --watch | head -n 1");
    EXPECT_FALSE(watch.timedOut);
    EXPECT_THAT(watch.output, StartsWith("["));

    // The program "true" ends at once, and reads nothing.
    const auto transcribe = shell("{ \"$0\" transcribe " + recording + "; echo status $? >&2; } | true");
    EXPECT_THAT(transcribe.errors,
                HasSubstr("wypowiedzi 2 (zapisane 1)")); // stops after the first of 2
    EXPECT_THAT(transcribe.errors, HasSubstr("status 0"));
}

TEST_F(EndingTests, FailsOnAFullDisk) {
    const auto transcribe = shell("\"$0\" transcribe " + recording + " > /dev/full");
    EXPECT_EQ(transcribe.exit.code, 1);
    EXPECT_THAT(transcribe.errors, HasSubstr("lavena-cli: "));

    // The shell's "ulimit -f" keeps files from growing beyond some blocks. So the command "meeting" fails
    // when it writes its temporary database, sooner or later.
    for (const char* blocks : {"0", "8", "100"}) {
        const auto meeting = shell("trap '' XFSZ; ulimit -f " + std::string(blocks) +
                                   "; \"$0\" meeting --no-speakers " + recording);
        EXPECT_EQ(meeting.exit.code, 1) << blocks;
        EXPECT_EQ(meeting.output, "");
        EXPECT_THAT(meeting.errors, HasSubstr("lavena-cli: ")) << blocks;
        EXPECT_THAT(program.leftovers(), IsEmpty());
    }
}

TEST_F(EndingTests, InterruptionEndsTheProgramAtOnceAndCleansUp) {
    const std::string longRecording = (program.home / "long.wav").string();
    ASSERT_EQ(shell("sox " + recording + " " + longRecording + " repeat 20").exit.code, 0);
    const std::string loadingModel = "wczytywanie", modelIsReady = "model gotowy";
    for (const std::string& lastText : {loadingModel, modelIsReady}) { // before the interruption
        platform::ChildProcess meeting(program.options({"meeting", longRecording}));
        std::string errors;
        char buffer[4096];
        while (errors.find(lastText) == errors.npos) {
            const std::size_t count = meeting.readErrors(buffer, sizeof buffer);
            ASSERT_GT(count, 0u) << errors;
            errors.append(buffer, count);
        }
        ::kill(meeting.id(), SIGINT);
        const auto exit = meeting.waitFor(60);
        ASSERT_TRUE(exit);
        EXPECT_EQ(exit->signal, SIGINT);
        EXPECT_THAT(program.leftovers(), IsEmpty());
    }
}

} // namespace
