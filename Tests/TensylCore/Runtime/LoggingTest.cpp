#include "TensylCore/Runtime/Logging.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using tensyl::Logging;
using testing::ElementsAre;

namespace {

/// Collects what is logged during a test. Logging is off before and after.
class LoggingTest : public testing::Test {
protected:
    void TearDown() override {
        Logging::updateCallback({});
        Logging::updateLogLevel(Logging::LogLevel::none);
    }
    void logEverything() {
        Logging::debug("debug");
        Logging::log({"notice"}, " ", platform::LogLevel::notice);
        Logging::error("error");
        Logging::log({"fault"}, " ", platform::LogLevel::fault);
    }

    std::vector<std::string> texts;
    std::vector<platform::LogLevel> levels;
    platform::LogCapture capture{[this](const platform::LogCapture::Entry& entry) {
        texts.push_back(entry.message);
        levels.push_back(entry.level);
        EXPECT_EQ(entry.category, "Tensyl");
    }};
};

} // namespace

TEST_F(LoggingTest, RespectsTheLogLevel) {
    logEverything();
    EXPECT_TRUE(texts.empty()) << "silent until told otherwise";

    Logging::updateLogLevel(Logging::LogLevel::info);
    EXPECT_FALSE(Logging::isLoggingEnabled(Logging::LogLevel::debug));
    logEverything();
    EXPECT_THAT(texts, ElementsAre("notice", "error", "fault")); // a notice counts as `info`
    EXPECT_EQ(levels[2], platform::LogLevel::fault);

    texts.clear();
    Logging::updateLogLevel(Logging::LogLevel::error);
    logEverything();
    EXPECT_THAT(texts, ElementsAre("error", "fault"));
}

TEST_F(LoggingTest, CallbackReplacesTheSystemLog) {
    Logging::updateLogLevel(Logging::LogLevel::debug);
    std::vector<std::string> received;
    Logging::updateCallback([&](const std::string& text) {
        received.push_back(text);
        if (received.size() == 1) Logging::debug("from the callback");
    });
    Logging::info(1, "a", 2.5, 2.0f, true);
    EXPECT_THAT(received, ElementsAre("1 a 2.5 2.0 true", "from the callback"));
    EXPECT_TRUE(texts.empty());

    Logging::updateCallback({});
    Logging::log({"a", "b"}, "-", platform::LogLevel::info, "!");
    EXPECT_THAT(texts, ElementsAre("a-b!"));
}

TEST(Logging, FormatsTheTimingReport) {
    EXPECT_EQ(
        Logging::formatTimeWithPercentage(/*seconds=*/0.5, /*runs=*/0, /*fullPipelineMilliseconds=*/500),
        "  500.00 ms /      0 runs (    0.00 ms/run) 100.00%");
    EXPECT_EQ(Logging::formatTimeWithPercentage(/*seconds=*/0.5, /*runs=*/2, /*fullPipelineMilliseconds=*/0),
              "  500.00 ms /      2 runs (  250.00 ms/run)   inf%");
}

TEST(Logging, ConvertsNumbersToLevels) {
    EXPECT_EQ(Logging::logLevel(0), std::nullopt);
    EXPECT_EQ(Logging::logLevel(3), Logging::LogLevel::error);
}
