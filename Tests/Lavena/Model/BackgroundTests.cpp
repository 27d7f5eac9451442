#include "Lavena/Model/Background.h"

#include <gtest/gtest.h>

using namespace lavena;

namespace {

/// A recording that the user gives up ends once nothing refers to the recording any more. So the background
/// function that starts recordings must be freed before its result is reported.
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
