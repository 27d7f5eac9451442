#include "Auralex/Text/GreedyTokenSampler.h"

#include "Auralex/Text/Logits.h"
#include "Platform/Models/Scores.h"
#include "Platform/System/Random.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace auralex {

using platform::Float16;

namespace {

/// Returns the ids of the `count` tokens with the greatest scores, the best first.
std::vector<int> topTokens(std::span<const Float16> scores, int count) {
    std::vector<float> floatScores(scores.size());
    platform::convert(scores.data(), floatScores.data(), floatScores.size());
    const auto isBetter = [&](int a, int b) { return floatScores[a] > floatScores[b]; };
    const auto maxCount = static_cast<std::size_t>(std::max(count, 1));
    std::vector<int> best;
    for (int id = 0; id < std::ssize(floatScores); ++id) {
        if (best.size() == maxCount) {
            if (!isBetter(id, best.back())) continue;
            best.pop_back();
        }
        best.insert(std::upper_bound(best.begin(), best.end(), id, isBetter), id);
    }
    return best;
}

} // namespace

SamplingResult GreedyTokenSampler::update(const std::vector<int>&, const platform::MLMultiArray& logits,
                                          const std::vector<float>&) {
    // Scores become log probabilities when they are divided by the temperature and `logSumExp` is subtracted,
    // which is the logarithm of the sum of their exponentials.
    const std::span<const Float16> scores = scoresOf(logits);
    const auto floatTemperature = static_cast<float>(temperature);
    const float factor = floatTemperature == 0 ? 1 : 1 / floatTemperature;
    const auto summary = platform::summarizeScores(scores, factor);
    if (!std::isfinite(summary.logSumExp))
        throw WhisperError(WhisperError::Case::decodingFailed,
                           "Token sampler returned no tokens or log probabilities");

    auto token = static_cast<int>(summary.greatestIndex);
    if (floatTemperature != 0) { // draws at random, despite the class's name
        const std::vector<int> candidates = topTokens(scores, topK);
        std::vector<float> probabilities;
        for (const int id : candidates)
            probabilities.push_back(std::exp(static_cast<float>(scores[id]) * factor - summary.logSumExp));
        platform::SystemRandom random;
        std::discrete_distribution<std::size_t> draw(probabilities.begin(), probabilities.end());
        token = candidates[draw(random)];
    }
    return {.token = token,
            .logProb = static_cast<float>(scores[token]) * factor - summary.logSumExp,
            .completed = token == eotToken};
}

void GreedyTokenSampler::finalize(std::vector<int>& tokens, std::vector<float>& logProbs) {
    if (!tokens.empty() && tokens.back() == eotToken) return;
    tokens.push_back(eotToken);
    logProbs.push_back(0);
}

} // namespace auralex
