#include "Platform/Tasks/Reports.h"

#include <gmock/gmock.h>

#include <atomic>
#include <stdexcept>
#include <vector>

using namespace platform;
using testing::ElementsAre;

TEST(Reports, WorkNeverWaitsForItsListener) {
    std::atomic<bool> worked = false;
    std::vector<int> received;
    const auto slowListener = [&](int report) {
        if (received.empty())
            while (!worked) sleepSeconds(0.001);
        received.push_back(report);
    };
    const int result = withReports<int>(slowListener, [&](const auto& report) {
        for (int i = 1; i <= 10'000; ++i) report(i);
        worked = true;
        return 7;
    });
    EXPECT_EQ(result, 7);
    EXPECT_LT(received.size(), 100u); // the listener was busy, and has missed the others
    EXPECT_TRUE(std::is_sorted(received.begin(), received.end()));
    EXPECT_EQ(received.back(), 10'000);
}

TEST(Reports, FailuresReachTheCallerFromBothSides) {
    const std::function<void(const int&)> refusing = [](int) { throw std::out_of_range("listener"); };
    EXPECT_THROW(withReports<int>(refusing,
                                  [](const auto& report) {
                                      report(1);
                                      sleepSeconds(1e6); // until the listener's failure cancels the work
                                  }),
                 std::out_of_range);
    std::vector<int> received;
    EXPECT_THROW(withReports<int>([&](int report) { received.push_back(report); },
                                  [](const auto& report) {
                                      report(1);
                                      throw std::logic_error("work");
                                  }),
                 std::logic_error);
    EXPECT_THAT(received, ElementsAre(1));
}
