#include "LavenaCore/Assistant/CLIRunner.h"

#include "LavenaCore/Assistant/CLIRunError.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

/// Runs a shell script as if it were an AI program, with a temporary folder of its own.
class CLIRunnerTests : public testing::Test {
protected:
    std::vector<std::string> run(const std::string& script, std::string_view input = "") {
        std::vector<std::string> lines;
        CLIRunner::run("/bin/sh", {{"-c", script}}, input, "/usr/bin:/bin",
                       [&](std::string_view line) { lines.emplace_back(line); });
        return lines;
    }
    std::optional<CLIRunError> failure(const std::string& script, std::string_view input = "") {
        try {
            run(script, input);
        } catch (const CLIRunError& error) {
            return error;
        }
        return std::nullopt;
    }
    void TearDown() override { EXPECT_TRUE(std::filesystem::is_empty(folder.path())); }

    platform::TemporaryFolder folder;
    test::ScopedEnvironment place{"XDG_RUNTIME_DIR", folder.path().native()};
};

TEST_F(CLIRunnerTests, DeliversEveryLine) {
    EXPECT_THAT(run("for c in a '\\n' '\\n' b; do printf $c; sleep 0.01; done"), ElementsAre("a", "", "b"));
    EXPECT_THAT(run("printf 'x\\r\\n\\377y\\n'"), ElementsAre("x\r", "\uFFFDy"));
    EXPECT_THAT(run("cat", "zażółć\n\ngęślą\n"), ElementsAre("zażółć", "", "gęślą"));
}

TEST_F(CLIRunnerTests, RunsInAnEmptyFolderWithTheGivenSearchPath) {
    // TearDown() checks that the file "left-behind" is deleted.
    const auto lines = run("ls -A; echo \"$PATH $NO_COLOR\"; pwd; echo \"$TMPDIR\"; touch left-behind");
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0], "/usr/bin:/bin 1");
    EXPECT_THAT(lines[1], testing::MatchesRegex(folder.path().native() + "/lavena-chat-[0-9A-F-]+"));
    EXPECT_EQ(lines[2], lines[1]);
}

TEST_F(CLIRunnerTests, ReportsHowTheProgramFailed) {
    const std::string input(1'000'000, 'x'); // more than a pipe holds, and the programs don't read it
    EXPECT_THAT(run("exit 0", input), ElementsAre());
    EXPECT_THAT(run("echo warning >&2"), ElementsAre());
    EXPECT_EQ(failure("exit 1", input), CLIRunError::failed(1, ""));
    EXPECT_EQ(failure("echo ' sign in ' >&2; exit 3"), CLIRunError::failed(3, "sign in"));
    EXPECT_EQ(failure("kill -9 $$"), CLIRunError::failed(9, "")) << "the number of the signal";
    EXPECT_EQ(failure("head -c 1000000 /dev/zero | tr '\\0' a >&2; printf '%08192d' 7 >&2; exit 2"),
              CLIRunError::failed(2, std::string(8191, '0') + "7"))
        << "the last 8192 bytes";
    EXPECT_THROW(CLIRunner::run("/missing", {}, "", "", {}), platform::LaunchError);
}

TEST_F(CLIRunnerTests, CancellingEndsTheProgram) {
    const platform::TemporaryFolder notes;
    const std::string script = "trap 'touch " + (notes / "got-signal").native() +
                               "; exit 0' TERM; echo ready; while :; do sleep 0.01; done";
    platform::Stream<bool> ready;
    const platform::Task<> task([&] {
        CLIRunner::run("/bin/sh", {{"-c", script}}, "", "/usr/bin:/bin", [&](auto) { ready.push(true); });
    });
    ready.next();
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_TRUE(platform::files::exists(notes / "got-signal"));

    const platform::Task<> late([&] {
        platform::Cancellation::current().cancel();
        run("touch " + (folder / "started").native());
    });
    EXPECT_THROW(late.value(), platform::CancellationError);
}

TEST_F(CLIRunnerTests, DoesNotWaitForBackgroundProcesses) {
    const auto lines = run("sleep 1000 & echo $!; printf end");
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[1], "end");
    std::system(("kill " + lines[0]).c_str());
}

} // namespace
