#include "VantorAudio/Transducer/DecodedTokens.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;
using testing::DoubleNear;
using testing::IsEmpty;

namespace {

const TokenPieces vocabulary{{0, "<unk>"}, {5, "▁he"}, {6, "llo"}, {7, "▁world"}, {8, ""}};

std::vector<double> times(const std::vector<TokenTiming>& timings, double TokenTiming::*time) {
    std::vector<double> values;
    for (const TokenTiming& timing : timings) values.push_back(timing.*time);
    return values;
}

auto are(const std::vector<double>& values) {
    std::vector<testing::Matcher<double>> matchers;
    for (const double value : values) matchers.push_back(DoubleNear(value, 1e-9));
    return testing::ElementsAreArray(matchers);
}

} // namespace

TEST(DecodedTokens, HaveStartAndEndTimes) {
    const struct {
        std::vector<int> frames, durations;
        std::vector<double> starts, ends;
    } cases[] = {
        {{10, 12, 20}, {}, {0.72, 0.88, 1.52}, {0.88, 1.52, 1.60}},
        {{10, 12, 20}, {2, 0, 1}, {0.72, 0.88, 1.52}, {0.88, 1.52, 1.60}},
        {{0, 1, 1}, {}, {0, 0, 0}, {0.08, 0.08, 0.08}},
        {{20, 12, 10}, {}, {0.72, 0.88, 1.52}, {0.88, 1.52, 1.60}},
    };
    for (const auto& c : cases) {
        const auto timings =
            createTokenTimings({{5, 6, 7}, c.frames, {0.1f, 0.2f, 0.3f}, c.durations}, vocabulary);
        EXPECT_THAT(times(timings, &TokenTiming::startTime), are(c.starts));
        EXPECT_THAT(times(timings, &TokenTiming::endTime), are(c.ends));
    }
    const auto sorted = createTokenTimings({{5, 99}, {20, 10}, {0.1f, 0.2f}, {}}, vocabulary);
    EXPECT_EQ(sorted[0].token, "token_99");
    EXPECT_EQ(sorted[0].confidence, 0.2f);
    EXPECT_EQ(sorted[1].token, " he");
    EXPECT_THAT(createTokenTimings({{5, 6}, {1}, {1, 1}, {}}, vocabulary), IsEmpty());
}

TEST(DecodedTokens, DelayComesFromTheEnvironment) {
    const struct {
        const char* text;
        double start;
    } cases[] = {{"0", 0.8},    {"-2", 0.96},  {"+3", 0.56},         {"", 0.72},
                 {"two", 0.72}, {"1.5", 0.72}, {"99999999999", 0.72}};
    for (const auto& c : cases) {
        const test::ScopedEnvironment delay("TDT_EMISSION_DELAY_FRAMES", c.text);
        EXPECT_NEAR(createTokenTimings({{5}, {10}, {1}, {}}, vocabulary)[0].startTime, c.start, 1e-9)
            << c.text;
    }
}

TEST(DecodedTokens, DropsUnknownTokens) {
    EXPECT_EQ(droppingUnknownTokens({{5, 0, 7}, {1, 2, 3}, {0.1f, 0.2f, 0.3f}, {4, 4}}, vocabulary),
              (DecodedTokens{{5, 7}, {1, 3}, {0.1f, 0.3f}, {4, 4}}));
    EXPECT_EQ(convertTokensToText(std::vector{5, 6, 0, 99, 8, 7}, vocabulary), "hello world");
}

TEST(DecodedTokens, ConfidenceIsTheMeanWithinBounds) {
    const auto confidence = [](std::vector<float> confidences, std::size_t count, bool isEmpty = false) {
        return calculateConfidence({std::vector<int>(count), {}, std::move(confidences), {}}, isEmpty);
    };
    EXPECT_FLOAT_EQ(confidence({0.9f, 0.9f, 0.6f}, 3), 0.8f);
    EXPECT_EQ(confidence({0.9f}, 1, true), 0.1f);
    EXPECT_EQ(confidence({0.9f}, 2), 0.5f);
    EXPECT_EQ(confidence({0.05f, 0.05f}, 2), 0.1f);
}

TEST(DecodedTokens, CountsRepetitions) {
    using List = std::vector<int>;
    const struct {
        List previous, current;
        int count;
        List previousFrames = {}, currentFrames = {};
    } cases[] = {
        {{11, 12, 13}, {12, 13, 14}, 2},
        {{11, 12, 13}, {13, 20, 21}, 0}, // a single one is no repetition
        {{11, 99}, {99, 20}, 1},         // unless it ends a sentence
        {{11, 12, 99}, {99, 11, 12, 20}, 3},
        {{11, 12, 13, 14}, {50, 12, 13, 20}, 3},
        {{11, 12, 13}, {12, 13, 14}, 2, {1, 20, 30}, {25, 35, 40}},
        {{11, 12, 13}, {12, 13, 14}, 0, {1, 20, 30}, {26, 36, 40}},
        {{}, {12, 13}, 0},
    };
    for (const auto& c : cases) {
        TokenOverlap overlap{.previous = c.previous,
                             .current = c.current,
                             .maxOverlap = 12,
                             .boundarySearchFrames = 20,
                             .frameTolerance = 5};
        if (!c.previousFrames.empty()) {
            overlap.previousTimestamps = c.previousFrames;
            overlap.currentTimestamps = c.currentFrames;
        }
        EXPECT_EQ(countDuplicateTokens(overlap, {99}), c.count) << testing::PrintToString(c.current);
    }
}
