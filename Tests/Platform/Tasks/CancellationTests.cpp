#include "Platform/Tasks/Cancellation.h"
#include "Platform/Tasks/Task.h"

#include <atomic>
#include <gtest/gtest.h>

using namespace platform;

TEST(Cancellation, ReachesChildrenButNotParents) {
    Cancellation root;
    std::optional<Cancellation> middle = root.child();
    Cancellation leaf = middle->child(), sibling = root.child();
    middle.reset(); // the leaf stays connected to the root
    leaf.child().cancel();
    EXPECT_FALSE(leaf.isCancelled());
    root.cancel();
    EXPECT_TRUE(leaf.isCancelled());
    EXPECT_TRUE(sibling.isCancelled());
    EXPECT_TRUE(root.child().isCancelled());
}

TEST(Cancellation, OutsideOfTasksNothingIsEverCancelled) {
    Cancellation::current().cancel();
    EXPECT_FALSE(isCancelled());
    Task<bool> task([] { return isCancelled(); });
    EXPECT_FALSE(task.value());
}

TEST(CancellationHandler, IsCalledAtMostOnceAndNeverAfterItsDestruction) {
    for (int round = 0; round < 300; ++round) {
        const bool cancelsInTime = round % 2 == 1; // otherwise, perhaps only after the handler's destruction
        Cancellation flag;
        std::atomic<int> calls = 0;
        std::atomic<bool> alive = true, late = false;
        Task<> canceller([=] { flag.cancel(); });
        {
            CancellationHandler handler(
                [&] {
                    ++calls;
                    if (!alive) late = true;
                },
                flag);
            if (cancelsInTime) canceller.wait();
        }
        alive = false;
        canceller.wait();
        EXPECT_FALSE(late);
        EXPECT_LE(calls, 1);
        if (cancelsInTime) {
            EXPECT_EQ(calls, 1);
        }
    }
}

TEST(CancellationHandler, MayBeDestroyedInItsOwnCall) {
    Cancellation flag;
    std::unique_ptr<CancellationHandler> handler;
    handler = std::make_unique<CancellationHandler>([&] { handler.reset(); }, flag);
    flag.cancel();
    EXPECT_FALSE(handler);
}
