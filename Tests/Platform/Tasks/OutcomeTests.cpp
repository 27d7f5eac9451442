#include "Platform/Tasks/Outcome.h"

#include "Tests/Support/RefusedThreads.h"

#include <atomic>
#include <gtest/gtest.h>
#include <stdexcept>
#include <thread>

using namespace platform;

namespace {

constexpr std::size_t count = 7, defaultBatchSize = 0;

/// Makes seven calls, and expects an outcome of each: call 4 throws, the others return their number.
void expectOneOutcomeEach(std::size_t batchSize, const std::function<void(std::size_t)>& onCall) {
    const auto outcomes = runInParallel(count, batchSize, [&](std::size_t i) {
        onCall(i);
        if (i == 4) throw std::out_of_range("call 4");
        return i;
    });
    ASSERT_EQ(outcomes.size(), count);
    for (std::size_t i = 0; i < count; ++i) {
        if (i == 4)
            EXPECT_THROW(outcomes[i].get(), std::out_of_range);
        else
            EXPECT_EQ(outcomes[i].get(), i);
    }
}

} // namespace

TEST(RunInParallel, RunsOneBatchAfterTheOther) {
    constexpr std::size_t batchSize = 3;
    std::atomic<std::size_t> begun = 0, ended = 0;
    expectOneOutcomeEach(batchSize, [&](std::size_t i) {
        const std::size_t firstOfBatch = i / batchSize * batchSize;
        EXPECT_GE(ended, firstOfBatch);
        ++begun;
        // The calls of a batch run at the same time: each waits here for the others.
        while (begun < std::min(firstOfBatch + batchSize, count)) std::this_thread::yield();
        ++ended;
    });
    EXPECT_TRUE(runInParallel(0, batchSize, [](std::size_t i) { return i; }).empty());
}

TEST(RunInParallel, LimitsTheNumberOfThreads) {
    const std::size_t maxThreads = 4 * static_cast<std::size_t>(host::cores());
    std::atomic<std::size_t> running = 0;
    const auto countRunning = [&](std::size_t) {
        const std::size_t now = ++running;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        --running;
        return now;
    };
    for (const auto& outcome : runInParallel(10 * maxThreads, defaultBatchSize, countRunning))
        EXPECT_LE(outcome.get(), maxThreads);
}

TEST(RunInParallel, UsesTheCallersThreadIfNoOtherStarts) {
    const test::RefusedThreads refused;
    ASSERT_THROW(Task<>([] {}), Error);
    expectOneOutcomeEach(defaultBatchSize, [](std::size_t) {});
}
