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
    // Half of an overlap in each direction: together, as much as two windows have in common.
    const int tolerance = int(overlapSeconds / ASRConstants::secondsPerEncoderFrame) / 2;
    return int(std::ranges::count_if(tokens, [&](const RecognizedToken& token) {
        return std::ranges::any_of(others, [&](const RecognizedToken& other) {
            return other.token == token.token && std::abs(other.timestamp - token.timestamp) <= tolerance;
        });
    }));
}

WindowPlan PlanComparison::best() const {
    // `atPauses` seems to have missed words if `regular` has at least 15 % more tokens, among them most
    // tokens of `atPauses`, with about the same confidence.
    const float confidenceAtPauses = atPauses.confidence(), regularConfidence = regular.confidence();
    if (atPauses.count > 0 && relativeToAtPauses(regular.count) >= 1.15f &&
        relativeToAtPauses(commonTokens) >= 0.75f && regularConfidence >= confidenceAtPauses - 0.03f &&
        regularConfidence <= confidenceAtPauses + 0.03f)
        return WindowPlan::regular;
    // `atPauses` seems to have invented words if `withWarmup` has fewer tokens, with a higher confidence.
    // With far fewer, `withWarmup` has rather missed words.
    const float warmupRatio = relativeToAtPauses(withWarmup.count);
    if (warmupRatio >= 0.6f && warmupRatio <= 0.9f && withWarmup.confidence() > confidenceAtPauses + 0.001f)
        return WindowPlan::withWarmup;
    return WindowPlan::atPauses;
}

std::string PlanComparison::description() const {
    const auto text = [](float value) { return platform::numbers::toText(value, /*keepsPointZero=*/true); };
    const auto summary = [&](const Statistics& statistics) {
        return fmt::format("(n={}, conf={})", statistics.count, text(statistics.confidence()));
    };
    // For the letters of the plans, see WindowPlan.
    return fmt::format("[dual-decode probe] A={} B={} C={} B/A={} C/A={} C-agree={} -> {}", summary(atPauses),
                       summary(withWarmup), summary(regular), text(relativeToAtPauses(withWarmup.count)),
                       text(relativeToAtPauses(regular.count)), text(relativeToAtPauses(commonTokens)),
                       char(best()));
}

} // namespace vantor
