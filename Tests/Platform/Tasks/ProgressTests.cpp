#include "Platform/Tasks/MainLoop.h"
#include "Platform/Tasks/Progress.h"

#include <gtest/gtest.h>

using namespace platform;

TEST(Progress, AddsItsChildrensShares) {
    Progress whole(10), download(200), empty;
    whole.addChild(download, 6);
    whole.addChild(empty, 2); // its total is not known yet
    whole.setCompletedUnits(2);
    download.setCompletedUnits(100);
    EXPECT_EQ(whole.completedUnits(), 2);
    EXPECT_EQ(whole.fractionCompleted(), (2 + 6 * 0.5) / 10);
    download.setCompletedUnits(200);
    EXPECT_EQ(whole.completedUnits(), 8);
    EXPECT_FALSE(whole.isFinished());
    empty.setTotalUnits(1);
    empty.setCompletedUnits(5); // more than announced
    EXPECT_TRUE(whole.isFinished());
}

TEST(ManualMainLoop, RunsInTheOrderOfTimeThenOfPosting) {
    ManualMainLoop loop;
    std::string order;
    loop.after(2, [&] { order += 'd'; });
    loop.after(1, [&] {
        order += 'b';
        loop.after(0.5, [&] { order += 'c'; });
    });
    loop.post([&] {
        order += 'a';
        loop.post([&] { order += 'A'; });
    });
    EXPECT_EQ(loop.runDue(), 2u);
    EXPECT_EQ(order, "aA");
    loop.advance(1.9);
    EXPECT_EQ(order, "aAbc");
    loop.advance(0.1);
    EXPECT_EQ(order, "aAbcd");
}
