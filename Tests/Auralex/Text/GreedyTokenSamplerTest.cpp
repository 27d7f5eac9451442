#include "Auralex/Text/GreedyTokenSampler.h"

#include "Auralex/Models/WhisperError.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>

using namespace auralex;
using testing::ElementsAre;

namespace {

constexpr int endToken = 40'000, vocabulary = 51'865;

platform::MLMultiArray logitsWith(const std::map<int, float>& scores, float others) {
    const platform::MLMultiArray logits({1, 1, vocabulary}, platform::MLMultiArrayDataType::float16);
    logits.fill(others);
    for (const auto& [token, score] : scores) logits.set(token, score);
    return logits;
}

} // namespace

TEST(GreedyTokenSamplerTest, TakesTheLikeliestToken) {
    GreedyTokenSampler sampler(/*temperature=*/0, endToken, {});
    const auto logits = logitsWith({{7, 3}, {endToken, 4}, {50'000, 4}}, /*others=*/-INFINITY);
    const auto sampled = sampler.update({}, logits, {});
    EXPECT_EQ(sampled.token, endToken) << "the first of two that are equally likely";
    EXPECT_TRUE(sampled.completed);
    EXPECT_NEAR(sampled.logProb, 4 - std::log(std::exp(3) + 2 * std::exp(4)), 1e-5);
    EXPECT_THROW(sampler.update({}, logitsWith({}, /*others=*/-INFINITY), {}), WhisperError);
}

TEST(GreedyTokenSamplerTest, DrawsFromTheLikeliestByTheirProbabilities) {
    // At temperature 0.5, a score that is higher by 1 makes a token e^2 times as likely. The tokens with the
    // scores 11, 10 and 9 have the weights e^0, e^-2 and e^-4.
    constexpr int likeliest = 20, second = 30, third = 50'000;
    const auto logits = logitsWith({{second, 10}, {likeliest, 11}, {third, 9}}, /*others=*/-20);
    GreedyTokenSampler sampler(static_cast<platform::Float16>(0.5f), endToken, {.topK = 2});
    std::map<int, int> drawn;
    constexpr int draws = 500;
    for (int i = 0; i < draws; ++i) {
        const auto sampled = sampler.update({}, logits, {});
        ++drawn[sampled.token];
        const double all = std::exp(0) + std::exp(-2) + std::exp(-4); // the third is never drawn, but counts
        EXPECT_NEAR(sampled.logProb, (sampled.token == likeliest ? 0 : -2) - std::log(all), 1e-3);
    }
    EXPECT_EQ(drawn.size(), 2) << "only two are to choose from";
    // 88 % is expected. The tolerance is five standard deviations.
    EXPECT_NEAR(drawn[likeliest] / double(draws), 1 / (1 + std::exp(-2)), 0.073);
}

TEST(GreedyTokenSamplerTest, AppendsTheEndTokenOnce) {
    GreedyTokenSampler sampler(/*temperature=*/0, endToken, {});
    std::vector<int> tokens;
    std::vector<float> logProbs;
    for (int i = 0; i < 2; ++i) {
        sampler.finalize(tokens, logProbs);
        EXPECT_THAT(tokens, ElementsAre(endToken));
        EXPECT_THAT(logProbs, ElementsAre(0));
    }
}
