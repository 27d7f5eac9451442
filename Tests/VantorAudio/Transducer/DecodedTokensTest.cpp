#include "VantorAudio/Transducer/DecodedTokens.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;
using namespace platform::text;
using testing::IsEmpty;

namespace {

enum Token { unknown = 0, hel = 5, lo, world, empty };
const TokenPieces vocabulary{{unknown, "<unk>"}, {hel, "▁hel"}, {lo, "lo"}, {world, "▁world"}, {empty, ""}};
constexpr int notInVocabulary = 99;

std::vector<double> times(const std::vector<TokenTiming>& timings, double TokenTiming::*time) {
    std::vector<double> values;
    for (const TokenTiming& timing : timings) values.push_back(timing.*time);
    return values;
}

/// Matches times in seconds. `expected` has them in frames.
auto areFrames(const std::vector<int>& expected) {
    std::vector<double> seconds;
    for (const int frame : expected) seconds.push_back(frame * 0.08);
    return testing::Pointwise(testing::DoubleNear(1e-9), seconds);
}

/// Returns `current` without the words that repeat the end of `previous`. Each word is a token. The frames in
/// which they were said are optional.
std::string withoutRepetition(const std::string& previous, const std::string& current,
                              const std::vector<int>& previousFrames = {},
                              const std::vector<int>& currentFrames = {}) {
    const auto tokensOf = [](const std::string& text) {
        std::vector<int> tokens;
        for (const std::string_view word : splitAtSpace(text, Space::blanks))
            tokens.push_back(int(std::hash<std::string_view>()(word)));
        return tokens;
    };
    const std::vector<int> previousTokens = tokensOf(previous), currentTokens = tokensOf(current);
    TokenOverlap overlap{.previous = previousTokens,
                         .current = currentTokens,
                         .maxOverlap = 12,
                         .searchedCurrentTokens = 20,
                         .frameTolerance = 5};
    if (!previousFrames.empty()) {
        overlap.previousTimestamps = previousFrames;
        overlap.currentTimestamps = currentFrames;
    }
    const int repeated = countDuplicateTokens(overlap, /*punctuationTokens=*/{tokensOf(".").front()});
    std::vector<std::string_view> words = splitAtSpace(current, Space::blanks);
    words.erase(words.begin(), words.begin() + repeated);
    return joined(words, " ");
}

} // namespace

TEST(DecodedTokens, HaveStartAndEndTimes) {
    // The network reports a token one frame late. So the starts are the frames minus 1.
    const struct {
        std::vector<int> frames, durations, starts, ends;
    } cases[] = {
        // Without durations, a token lasts until the next one begins, and the last token for one frame.
        {{10, 12, 20}, {}, {9, 11, 19}, {11, 19, 20}},
        // The same is true for a duration of 0, which means that it's unknown.
        {{10, 12, 20}, {2, 0, 1}, {9, 11, 19}, {11, 19, 20}},
        // No token begins before frame 0 or lasts less than one frame.
        {{0, 1, 1}, {}, {0, 0, 0}, {1, 1, 1}},
        // Tokens are sorted by time.
        {{20, 12, 10}, {}, {9, 11, 19}, {11, 19, 20}},
    };
    for (const auto& c : cases) {
        const auto timings =
            createTokenTimings({{hel, lo, world}, c.frames, {0.1f, 0.2f, 0.3f}, c.durations}, vocabulary);
        EXPECT_THAT(times(timings, &TokenTiming::startTime), areFrames(c.starts));
        EXPECT_THAT(times(timings, &TokenTiming::endTime), areFrames(c.ends));
    }
}

TEST(DecodedTokens, KeepTheirTextAndConfidenceWhenSorted) {
    const DecodedTokens unsorted{
        .ids = {hel, notInVocabulary}, .timestamps = {20, 10}, .confidences = {0.1f, 0.2f}, .durations = {}};
    const auto sorted = createTokenTimings(unsorted, vocabulary);
    EXPECT_EQ(sorted[0].token, "token_99");
    EXPECT_EQ(sorted[0].confidence, 0.2f);
    EXPECT_EQ(sorted[1].token, " hel");
}

TEST(DecodedTokens, HaveNoTimesIfAFrameIsMissing) {
    const DecodedTokens tokens{.ids = {hel, lo}, .timestamps = {1}, .confidences = {1, 1}, .durations = {}};
    EXPECT_THAT(createTokenTimings(tokens, vocabulary), IsEmpty());
}

TEST(DecodedTokens, EnvironmentCanSetHowLateTheNetworkReportsThem) {
    const struct {
        const char* text;
        int delay; ///< in frames; 1 if the text isn't a valid number
    } cases[] = {{"0", 0}, {"-2", -2}, {"+3", 3}, {"", 1}, {"two", 1}, {"1.5", 1}, {"99999999999", 1}};
    for (const auto& c : cases) {
        const test::ScopedEnvironment variable("TDT_EMISSION_DELAY_FRAMES", c.text);
        const DecodedTokens token{.ids = {hel}, .timestamps = {10}, .confidences = {1}, .durations = {}};
        EXPECT_NEAR(createTokenTimings(token, vocabulary)[0].startTime, (10 - c.delay) * 0.08, 1e-9)
            << c.text;
    }
}

TEST(DecodedTokens, DropsUnknownTokens) {
    const std::vector<int> wrongDurations{4, 4}; // two for three tokens, so they stay as they are
    EXPECT_EQ(droppingUnknownTokens({{hel, unknown, world}, {1, 2, 3}, {0.1f, 0.2f, 0.3f}, wrongDurations},
                                    vocabulary),
              (DecodedTokens{{hel, world}, {1, 3}, {0.1f, 0.3f}, wrongDurations}));
    EXPECT_EQ(
        convertTokensToText(std::vector<int>{hel, lo, unknown, notInVocabulary, empty, world}, vocabulary),
        "hello world");
}

TEST(DecodedTokens, ConfidenceIsTheMeanWithinBounds) {
    const auto confidence = [](int tokenCount, std::vector<float> confidences, bool isTextEmpty = false) {
        const DecodedTokens tokens{.ids = std::vector<int>(std::size_t(tokenCount)),
                                   .timestamps = {},
                                   .confidences = std::move(confidences),
                                   .durations = {}};
        return calculateConfidence(tokens, isTextEmpty);
    };
    EXPECT_FLOAT_EQ(confidence(3, {0.9f, 0.9f, 0.6f}), 0.8f);
    EXPECT_EQ(confidence(2, {0.05f, 0.05f}), 0.1f) << "the lower bound";
    EXPECT_EQ(confidence(1, {0.9f}, /*isTextEmpty=*/true), 0.1f) << "always the lower bound without a text";
    EXPECT_EQ(confidence(2, {0.9f}), 0.5f) << "the default for a wrong number of confidences";
}

TEST(DecodedTokens, AreDroppedIfTheyRepeatTheEndOfThePreviousWindow) {
    EXPECT_EQ(withoutRepetition("we like it", "like it now"), "now");
    EXPECT_EQ(withoutRepetition("we like it", "it was good"), "it was good")
        << "a single word is no repetition";
    EXPECT_EQ(withoutRepetition("yes .", ". no"), "no") << "a single full stop is a repetition";
    EXPECT_EQ(withoutRepetition("I know .", ". I know that"), "that") << "\"I know\" is repeated, too";
    EXPECT_EQ(withoutRepetition("I like it now", "eye like it too"), "too") << "drops misheard words, too";
    EXPECT_EQ(withoutRepetition("", "like it"), "like it");
    // A word and its repetition may be up to 5 frames apart.
    EXPECT_EQ(withoutRepetition("we like it", "like it now", {1, 20, 30}, {25, 35, 40}), "now");
    EXPECT_EQ(withoutRepetition("we like it", "like it now", {1, 20, 30}, {26, 36, 40}), "like it now");
}
