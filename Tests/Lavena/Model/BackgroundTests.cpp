#include "Lavena/Model/Background.h"

#include <gtest/gtest.h>

using namespace lavena;

namespace {

/// Otherwise a recording whose start was abandoned would continue and keep the program running.
TEST(BackgroundTests, FreesTheWorkBeforeReportingItsResult) {
    platform::ManualMainLoop loop;
    Background background(loop);
    auto owned = std::make_shared<int>(1);
    const std::weak_ptr<int> seen = owned;
    background.run([owned = std::move(owned)] { return *owned; },
                   [&](const std::shared_future<int>& result) {
                       EXPECT_EQ(result.get(), 1);
                       EXPECT_TRUE(seen.expired());
                   });
    EXPECT_TRUE(loop.runUntil([&] { return !background.isBusy(); }));
}

} // namespace
