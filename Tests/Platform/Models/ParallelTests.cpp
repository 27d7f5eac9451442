#include "Platform/Models/Kernels/Parallel.h"

#include "Tests/Support/RefusedThreads.h"

#include <atomic>
#include <gtest/gtest.h>

using namespace platform::network;

TEST(Parallel, WorksIfTheSystemRefusesThreads) {
    const int before = coresInUse();
    {
        const test::RefusedThreads refused;
        useCores(4);
    }
    EXPECT_EQ(coresInUse(), 1);
    std::atomic<int> done = 0;
    runParts(100, CallableRef([&](std::int64_t) { ++done; }));
    EXPECT_EQ(done, 100);
    useCores(before);
}
