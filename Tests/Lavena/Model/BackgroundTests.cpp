#include "Lavena/Model/Background.h"

#include <gtest/gtest.h>

using namespace lavena;

namespace {

/// A recording that is given up while it starts ends as soon as nothing refers to it. So the work of starting
/// it mustn't keep it once it is done.
TEST(BackgroundTests, FreesTheWorkBeforeReportingItsResult) {
    platform::ManualMainLoop loop;
    Background background(loop);
    auto recording = std::make_shared<int>(1);
    const std::weak_ptr<int> observed = recording;
    background.run([recording = std::move(recording)] { return *recording; },
                   [&](const std::shared_future<int>& result) {
                       EXPECT_EQ(result.get(), 1);
                       EXPECT_TRUE(observed.expired());
                   });
    EXPECT_TRUE(loop.runUntil([&] { return !background.isBusy(); }));
}

} // namespace
