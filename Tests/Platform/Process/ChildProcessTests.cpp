#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Descriptor.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;
using testing::EndsWith;

namespace {
ChildOptions shell(std::string script) { return {"/bin/sh", {"-c", std::move(script)}}; }
} // namespace

TEST(ChildProcess, PassesAllDataBothWaysAtOnce) {
    std::string input(3'000'000, 'x'); // far more than the pipes hold
    auto result = run(shell("tee /dev/stderr; exit 3"), input);
    EXPECT_EQ(result.exit, (ChildProcess::Exit{3, 0}));
    EXPECT_EQ(result.output, input);
    EXPECT_EQ(result.errors, input);
    EXPECT_EQ(run(shell("exit 0"), input).exit.code, 0); // reads none of it
}

TEST(ChildProcess, InheritsOnlyWhatTheOptionsSay) {
    TemporaryFolder folder;
    int open = ::open("/dev/null", O_RDONLY); // not close-on-exec
    signal(SIGUSR1, SIG_IGN);
    auto options = shell("pwd; echo \"$ONLY|$HOME\"; ls /proc/self/fd | wc -w; kill -USR1 $$");
    options.folder = folder.path();
    options.environment = {{"ONLY", "a=b"}, {"PATH", "/usr/bin:/bin"}};
    auto result = run(options, "");
    ::close(open);
    signal(SIGUSR1, SIG_DFL);
    // ls itself opens the fourth descriptor
    EXPECT_EQ(result.output, folder.path().string() + "\na=b|\n4\n");
    EXPECT_EQ(result.exit.signal, SIGUSR1);
    // run() makes this process ignore SIGPIPE, but not the program.
    EXPECT_EQ(run(shell("kill -PIPE $$"), "").exit.signal, SIGPIPE);
}

TEST(ChildProcess, ReportsWhatCannotBeStarted) {
    TemporaryFolder folder;
    files::write(folder / "plain", "text");
    for (Path program : {folder / "missing", folder / "plain", folder.path(), Path("sh"), Path()})
        EXPECT_THROW(ChildProcess({program}), LaunchError) << program;
    auto options = shell("true");
    options.folder = folder / "missing";
    EXPECT_THROW(ChildProcess{options}, LaunchError);
}

TEST(ChildProcess, TimeLimitAppliesEvenIfAGrandchildKeepsThePipesOpen) {
    ChildResult result;
    // The grandchild keeps all pipes open and never reads the input. It needs descriptor 3 for that, because
    // the shell replaces the input of a program in the background. The shell writes the grandchild's ID, and
    // a point to show that the ID is complete. On a busy machine, the time may be up before that.
    for (double limit = 0.3; limit < 60 && !result.output.ends_with(".\n"); limit *= 3) {
        result = run(shell("exec 3<&0; sleep 1000 <&3 & echo $!.; exit 0"), std::string(200'000, 'x'), limit);
        EXPECT_TRUE(result.timedOut);
    }
    ASSERT_THAT(result.output, EndsWith(".\n"));
    ::kill(std::stoi(result.output), SIGKILL);
    result = run(shell("exec sleep 1000"), "", 0.05);
    EXPECT_TRUE(result.timedOut);
    EXPECT_EQ(result.exit, (ChildProcess::Exit{128 + SIGKILL, SIGKILL}));
}

TEST(ChildProcess, CancellingEndsEachWaitAndTheProgram) {
    using Wait = std::function<void(ChildProcess&)>;
    char buffer[16];
    const std::string much(1'000'000, 'x');
    for (const Wait& wait :
         {Wait([&](auto& child) { child.readOutput(buffer, sizeof buffer); }),
          Wait([&](auto& child) { child.write(much); }), Wait([](auto& child) { child.wait(); })}) {
        Task<> task([&] {
            ChildProcess child(shell("exec sleep 1000"));
            wait(child);
        });
        EXPECT_FALSE(task.waitFor(0.02));
        task.cancel();
        EXPECT_THROW(task.value(), CancellationError);
    }
}

TEST(ChildProcess, ACancelledRunLeavesNothingRunning) {
    const TemporaryFolder folder;
    const Path pipe = folder / "pipe"; // open for as long as the program's own child lives
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const std::string child = "sleep 1000 >" + pipe.native() + " 2>&1";
    // Either the program or its child ignores the request to end.
    for (const std::string& script :
         {"trap '' TERM; " + child + " & wait", "(trap '' TERM; " + child + ") & wait"}) {
        const Task<> task([&] { run(shell(script), ""); });
        const Descriptor reading(open(pipe.c_str(), O_RDONLY));
        task.cancel();
        EXPECT_THROW(task.value(), CancellationError);
        char byte;
        EXPECT_EQ(read(reading.get(), &byte, 1), 0); // the end: nobody has the pipe open for writing
    }
}

TEST(ChildProcess, SlowReaderGetsAllOutputAndTheExitCode) {
    const auto previous = std::signal(SIGCHLD, SIG_IGN); // as inherited from some parents
    std::size_t receivedBytes = 0;
    const auto result = run(shell("head -c 50000 /dev/zero; exit 3"), "",
                            {.maxSecondsAfterEnd = 0.05, .onOutput = [&](std::string_view bytes) {
                                 receivedBytes += bytes.size();
                                 if (receivedBytes < 40'000) sleepSeconds(0.2);
                             }});
    EXPECT_EQ(receivedBytes, 50'000u);
    EXPECT_EQ(result.exit.code, 3);
    std::signal(SIGCHLD, previous);
}

TEST(ChildProcess, ReportsTheSignalThatEndedIt) {
    ChildProcess child(shell("exec sleep 1000"));
    EXPECT_FALSE(child.waitFor(0));
    child.terminate();
    EXPECT_EQ(child.wait().signal, SIGTERM);
    EXPECT_EQ(child.wait(), child.waitFor(0));
}
