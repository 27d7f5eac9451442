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

    const auto transcribe = shell("{ \"$0\" transcribe " + recording + "; echo status $? >&2; } | true");
    EXPECT_THAT(transcribe.errors, HasSubstr("wypowiedzi 2 (zapisane 1)"));
    EXPECT_THAT(transcribe.errors, HasSubstr("status 0"));
}

TEST_F(EndingTests, FailsOnAFullDisk) {
    const auto output = shell("\"$0\" transcribe " + recording + " > /dev/full");
    EXPECT_EQ(output.exit.code, 1);
    EXPECT_THAT(output.errors, HasSubstr("lavena-cli: "));

    // Files can't grow beyond a few blocks, so that writing the temporary database fails at some point.
    for (const char* blocks : {"0", "8", "100"}) {
        const auto database = shell("trap '' XFSZ; ulimit -f " + std::string(blocks) +
                                    "; \"$0\" meeting --no-speakers " + recording);
        EXPECT_EQ(database.exit.code, 1) << blocks;
        EXPECT_EQ(database.output, "");
        EXPECT_THAT(database.errors, HasSubstr("lavena-cli: ")) << blocks;
        EXPECT_THAT(program.leftovers(), IsEmpty());
    }
}

TEST_F(EndingTests, InterruptionEndsItAtOnceAndCleansUp) {
    const std::string minutes = (program.home / "long.wav").string();
    ASSERT_EQ(shell("sox " + recording + " " + minutes + " repeat 20").exit.code, 0);
    for (const std::string afterText : {"wczytywanie", "model gotowy"}) {
        platform::ChildProcess meeting(program.options({"meeting", minutes}));
        std::string errors;
        char buffer[4096];
        while (errors.find(afterText) == errors.npos) {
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
