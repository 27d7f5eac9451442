#include "VantorAudio/Transducer/PlanComparison.h"

#include "Platform/Text/Numbers.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace vantor {

void PlanComparison::Statistics::add(const RecognizedTokens& tokens) {
    count += int(tokens.size());
    for (const RecognizedToken& token : tokens) confidenceSum += token.confidence;
}

float PlanComparison::Statistics::confidence() const {
    return count > 0 ? confidenceSum / float(count) : -std::numeric_limits<float>::infinity();
}

int PlanComparison::countCommonTokens(const RecognizedTokens& tokens, const RecognizedTokens& others,
                                      double overlapSeconds) {
    const int tolerance = int(overlapSeconds / ASRConstants::secondsPerEncoderFrame) / 2;
    return int(std::ranges::count_if(tokens, [&](const RecognizedToken& token) {
        return std::ranges::any_of(others, [&](const RecognizedToken& other) {
            return other.token == token.token && std::abs(other.timestamp - token.timestamp) <= tolerance;
        });
    }));
}

WindowPlan PlanComparison::best() const {
    // `atPauses` seems to have missed words if `regular` has most of its tokens and clearly more, with about
    // the same confidence.
    const float usualConfidence = atPauses.confidence(), regularConfidence = regular.confidence();
    if (atPauses.count > 0 && ratio(regular.count) >= 1.15f && ratio(commonTokens) >= 0.75f &&
        regularConfidence >= usualConfidence - 0.03f && regularConfidence <= usualConfidence + 0.03f)
        return WindowPlan::regular;
    // `atPauses` seems to have invented words if `withWarmup` has fewer tokens, with a higher confidence.
    const float warmupRatio = ratio(withWarmup.count);
    if (warmupRatio >= 0.6f && warmupRatio <= 0.9f && withWarmup.confidence() > usualConfidence + 0.001f)
        return WindowPlan::withWarmup;
    return WindowPlan::atPauses;
}

std::string PlanComparison::description() const {
    const auto text = [](float value) { return platform::numbers::toText(value, /*keepsPointZero=*/true); };
    const auto summary = [&](const Statistics& statistics) {
        return fmt::format("(n={}, conf={})", statistics.count, text(statistics.confidence()));
    };
    return fmt::format("[dual-decode probe] A={} B={} C={} B/A={} C/A={} C-agree={} -> {}", summary(atPauses),
                       summary(withWarmup), summary(regular), text(ratio(withWarmup.count)),
                       text(ratio(regular.count)), text(ratio(commonTokens)), char(best()));
}

} // namespace vantor
