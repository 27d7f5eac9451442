#include "Platform/Tasks/Reports.h"

#include <gmock/gmock.h>

#include <atomic>
#include <stdexcept>
#include <vector>

using namespace platform;
using testing::ElementsAre;

TEST(Reports, WorkNeverWaitsForItsListener) {
    std::atomic<bool> worked = false;
    std::vector<int> heard;
    const auto listener = [&](int report) {
        if (heard.empty())
            while (!worked) sleepSeconds(0.001);
        heard.push_back(report);
    };
    const int result = withReports<int>(listener, [&](const auto& report) {
        for (int i = 1; i <= 10'000; ++i) report(i);
        worked = true;
        return 7;
    });
    EXPECT_EQ(result, 7);
    EXPECT_LT(heard.size(), 100u);
    EXPECT_TRUE(std::is_sorted(heard.begin(), heard.end()));
    EXPECT_EQ(heard.back(), 10'000);
}

TEST(Reports, FailuresReachTheCallerFromBothSides) {
    const std::function<void(const int&)> refusing = [](int) { throw std::out_of_range("listener"); };
    EXPECT_THROW(withReports<int>(refusing,
                                  [](const auto& report) {
                                      report(1);
                                      sleepSeconds(1e6);
                                  }),
                 std::out_of_range);
    std::vector<int> heard;
    EXPECT_THROW(withReports<int>([&](int report) { heard.push_back(report); },
                                  [](const auto& report) {
                                      report(1);
                                      throw std::logic_error("work");
                                  }),
                 std::logic_error);
    EXPECT_THAT(heard, ElementsAre(1));
}
