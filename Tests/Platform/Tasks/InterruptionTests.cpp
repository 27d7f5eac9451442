#include "Platform/Tasks/Interruption.h"

#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

using namespace platform;

namespace {

/// Sends the signal to this process, and waits until it has set the flag.
void raiseAndWait(int signal, const Cancellation& flag) {
    kill(getpid(), signal);
    while (!flag.isCancelled()) sleepSeconds(0.001);
}

TEST(InterruptionDeathTest, LetsTheProgramCleanUpOnce) {
    EXPECT_EXIT(
        {
            raiseAndWait(SIGTERM, interruption::startHandling());
            kill(getpid(), SIGHUP); // a duplicate, as at the end of a session
            sleepSeconds(0.05);
            interruption::finish();
            std::exit(0);
        },
        testing::KilledBySignal(SIGTERM), "");
    EXPECT_EXIT(
        {
            std::signal(SIGINT, SIG_DFL); // in case a script has started the tests in the background
            const Cancellation flag = interruption::startHandling();
            while (true) raiseAndWait(SIGINT, flag); // signals right after the first one are ignored
        },
        testing::KilledBySignal(SIGINT), "");
}

TEST(InterruptionDeathTest, KeepsIgnoringWhatTheParentIgnored) {
    EXPECT_EXIT(
        {
            std::signal(SIGHUP, SIG_IGN); // as nohup does
            const Cancellation flag = interruption::startHandling();
            kill(getpid(), SIGHUP);
            sleepSeconds(0.05);
            interruption::finish();
            std::exit(flag.isCancelled());
        },
        testing::ExitedWithCode(0), "");
}

} // namespace
