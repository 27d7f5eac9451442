#include "Platform/Tasks/Outcome.h"

#include "Tests/Support/RefusedThreads.h"

#include <atomic>
#include <gtest/gtest.h>
#include <stdexcept>
#include <thread>

using namespace platform;

namespace {

constexpr std::size_t count = 7;

/// Piece 4 fails; each of the others returns its number.
void expectOneOutcomeEach(std::size_t batchSize, const std::function<void(std::size_t)>& onPiece) {
    const auto done = runInParallel(count, batchSize, [&](std::size_t i) {
        onPiece(i);
        if (i == 4) throw std::out_of_range("the fourth");
        return i;
    });
    ASSERT_EQ(done.size(), count);
    for (std::size_t i = 0; i < count; ++i) {
        if (i == 4)
            EXPECT_THROW(done[i].get(), std::out_of_range);
        else
            EXPECT_EQ(done[i].get(), i);
    }
}

} // namespace

TEST(RunInParallel, RunsOneBatchAfterTheOther) {
    std::atomic<std::size_t> begun = 0, ended = 0;
    expectOneOutcomeEach(3, [&](std::size_t i) {
        EXPECT_GE(ended, i / 3 * 3);
        ++begun;
        // The pieces of a batch run at the same time: each waits here for the others.
        while (begun < std::min(i / 3 * 3 + 3, count)) std::this_thread::yield();
        ++ended;
    });
    EXPECT_TRUE(runInParallel(0, 3, [](std::size_t i) { return i; }).empty());
}

TEST(RunInParallel, LimitsTheNumberOfThreads) {
    const std::size_t most = 4 * static_cast<std::size_t>(host::cores());
    std::atomic<std::size_t> now = 0;
    for (const auto& running : runInParallel(10 * most, 0, [&](std::size_t) {
             const std::size_t running = ++now;
             std::this_thread::sleep_for(std::chrono::milliseconds(5));
             --now;
             return running;
         }))
        EXPECT_LE(running.get(), most);
}

TEST(RunInParallel, UsesTheCallersThreadIfNoOtherStarts) {
    const test::RefusedThreads refused;
    ASSERT_THROW(Task<>([] {}), Error);
    expectOneOutcomeEach(0, [](std::size_t) {});
}
