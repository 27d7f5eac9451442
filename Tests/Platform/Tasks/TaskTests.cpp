#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"

#include <atomic>
#include <gmock/gmock.h>
#include <numeric>
#include <stdexcept>

using namespace platform;

TEST(Task, ReturnsItsResultOrThrowsItsException) {
    Task<std::string> word([] { return std::string("done"); });
    EXPECT_EQ(word.value(), "done");
    EXPECT_EQ(word.value(), "done");
    Task<> broken([] { throw std::logic_error("broken"); });
    broken.wait();
    EXPECT_THROW(broken.value(), std::logic_error);
}

TEST(Task, CancellationReachesNestedTasks) {
    Stream<int> never;
    Stream<bool> started;
    Task<int> outer([&] {
        TaskGroup<int> group;
        group.add([&] { // a wait in a task in a group in a task
            started.push(true);
            return never.next().value_or(0);
        });
        group.add([&] {
            started.push(true);
            sleepSeconds(1e12);
            return 0;
        });
        group.results();
        return 0;
    });
    started.next();
    started.next();
    outer.cancel();
    EXPECT_THROW(outer.value(), CancellationError);
}

TEST(TaskGroup, ReturnsResultsInOrderAndNests) {
    TaskGroup<int> group;
    for (int i = 0; i < 20; ++i)
        group.add([i] {
            TaskGroup<int> inner;
            for (int k = 0; k < 5; ++k) inner.add([=] { return i * k; });
            auto values = inner.results();
            return std::accumulate(values.begin(), values.end(), 0);
        });
    auto sums = group.results();
    ASSERT_EQ(sums.size(), 20u);
    for (int i = 0; i < 20; ++i) EXPECT_EQ(sums[static_cast<std::size_t>(i)], i * (0 + 1 + 2 + 3 + 4));
}

TEST(TaskGroup, ThrowsTheFirstFailureAfterAllHaveEnded) {
    std::atomic<int> ended = 0;
    TaskGroup<> group;
    for (int i = 0; i < 3; ++i)
        group.add([&] {
            try {
                sleepSeconds(1e6);
            } catch (const CancellationError&) {
                ++ended;
                throw;
            }
        });
    group.add([] { throw std::out_of_range("first"); });
    EXPECT_THROW(group.results(), std::out_of_range);
    EXPECT_EQ(ended, 3);
}

TEST(Stream, DeliversAllValuesBeforeItsEnd) {
    Stream<int> stream;
    Task<> producer([=]() mutable {
        for (int i = 0; i < 1000; ++i) stream.push(i);
        stream.finish(std::make_exception_ptr(std::runtime_error("lost")));
        stream.finish();
    });
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(stream.next(), i);
    EXPECT_THROW(stream.next(), std::runtime_error);
    EXPECT_FALSE(stream.push(1));
    Stream<int> ended;
    ended.finish();
    EXPECT_EQ(ended.next(), std::nullopt);
    std::optional<Stream<int>> held(std::in_place);
    const Stream<int>::Weak weak(*held);
    weak.lock()->push(5);
    EXPECT_EQ(held->next(), 5);
    held.reset();
    EXPECT_FALSE(weak.lock());
}

TEST(Task, WaitForAllTasksIncludesThoseWithoutAHandle) {
    auto ended = std::make_shared<std::atomic<int>>(0);
    for (int i = 0; i < 50; ++i)
        Task<>([ended] {
            Task<>([ended] { ++*ended; });
            ++*ended;
        });
    waitForAllTasks();
    EXPECT_EQ(*ended, 100);
    EXPECT_EQ(ended.use_count(), 1); // what the tasks owned is gone too
}
