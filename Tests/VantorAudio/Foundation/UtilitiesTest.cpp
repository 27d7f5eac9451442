#include "Platform/System/Log.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioValidation.h"
#include "VantorAudio/Foundation/StringUtils.h"
#include "VantorAudio/Foundation/SystemInfo.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

using namespace vantor;
using testing::ElementsAre;

TEST(AppLogger, WarningsReachStandardErrorToo) {
    std::vector<std::string> entries;
    const platform::LogCapture capture([&](const auto& entry) {
        entries.push_back(entry.subsystem + "/" + entry.category + "/" + entry.message);
    });
    const auto before = AppLogger::configuration();
    const AppLogger logger("ModelHub");
    testing::internal::CaptureStderr();
    logger.debug("quiet");
    logger.warning("two\nlines");
    AppLogger::setConfiguration({.minimumLevel = AppLogger::Level::error});
    logger.warning("dropped");
    logger.fault("loud");
    AppLogger::setConfiguration({.mirrorsToConsole = false});
    logger.error("only logged");
    AppLogger::setConfiguration(before);
    const std::string mirrored = testing::internal::GetCapturedStderr();
    EXPECT_THAT(mirrored, testing::MatchesRegex(
                              "\\[..:..:..\\....\\] \\[WARN\\] \\[VantorAudio.ModelHub\\] two\nlines\n"
                              "\\[..:..:..\\....\\] \\[FAULT\\] \\[VantorAudio.ModelHub\\] loud\n"));
    EXPECT_THAT(entries,
                ElementsAre("com.vantorinference/ModelHub/quiet", "com.vantorinference/ModelHub/two\nlines",
                            "com.vantorinference/ModelHub/loud", "com.vantorinference/ModelHub/only logged"));
}

TEST(AudioValidation, ReportsEachIssue) {
    const auto validate = [](std::size_t sampleCount, float loudness) {
        return AudioValidation::validateAudio(std::vector<float>(sampleCount, loudness));
    };
    EXPECT_EQ(validate(16000, 0.5f), (AudioValidationResult{.isValid = true, .durationSeconds = 1}));
    EXPECT_THAT(validate(15999, 0.5f).issues, ElementsAre("Audio too short (minimum 1 second)"));
    EXPECT_THAT(validate(16000, 0.001f).issues, ElementsAre("Audio too quiet or silent"));
    EXPECT_THAT(validate(0, 0).issues,
                ElementsAre("Audio too short (minimum 1 second)", "No audio", "Audio too quiet or silent"));
}

TEST(AudioValidation, RejectsEmbeddingsThatAreTooSmallOrNotFinite) {
    EXPECT_TRUE(AudioValidation::validateEmbedding(std::vector{0.2f}));
    for (const std::vector<float>& unusable : {std::vector<float>{}, {0.05f}, {1, NAN}, {1, INFINITY}})
        EXPECT_FALSE(AudioValidation::validateEmbedding(unusable));
}

TEST(StringUtils, CountsEditsOfCharacters) {
    EXPECT_EQ(StringUtils::levenshteinDistance("flaw", "lawn"), 2);
    EXPECT_EQ(StringUtils::levenshteinDistance("", "żół"), 3);
    EXPECT_EQ(StringUtils::levenshteinDistance("e\u0301", "\u00e9"), 0) << "two ways to write é";
    const std::vector<int> a{1, 2, 3}, b{2, 3};
    EXPECT_EQ(StringUtils::levenshteinDistance(std::span(a), std::span(b)), 1);
}

TEST(SystemInfo, IsLoggedOnce) {
    int lines = 0;
    const platform::LogCapture capture([&](const auto& entry) {
        if (entry.message.starts_with("Host environment: Linux ")) ++lines;
    });
    const AppLogger logger("ModelHub");
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] { SystemInfo::logOnce(logger); });
    for (std::thread& thread : threads) thread.join();
    SystemInfo::logOnce(logger);
    EXPECT_LE(lines, 1); // none if another test of this process came first
    EXPECT_GE(SystemInfo::peakResidentMemoryBytes(), SystemInfo::currentResidentMemoryBytes());
}
