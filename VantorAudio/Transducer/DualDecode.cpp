#include "VantorAudio/Transducer/DualDecode.h"

#include "Platform/Text/Numbers.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace vantor {

void DualDecodeProbe::Statistics::add(const RecognizedTokens& tokens) {
    count += int(tokens.size());
    for (const RecognizedToken& token : tokens) confidenceSum += token.confidence;
}

float DualDecodeProbe::Statistics::confidence() const {
    return count > 0 ? confidenceSum / float(count) : -std::numeric_limits<float>::infinity();
}

int DualDecodeProbe::countCommonTokens(const RecognizedTokens& a, const RecognizedTokens& c,
                                       double overlapSeconds) {
    const int tolerance = int(overlapSeconds / ASRConstants::secondsPerEncoderFrame) / 2;
    return int(std::ranges::count_if(a, [&](const RecognizedToken& token) {
        return std::ranges::any_of(c, [&](const RecognizedToken& other) {
            return other.token == token.token && std::abs(other.timestamp - token.timestamp) <= tolerance;
        });
    }));
}

char DualDecodeProbe::chosen() const {
    // C needs 15 % more tokens than A, three quarters of A's tokens, and a confidence within 0.03 of A's.
    const float confidenceA = a.confidence(), confidenceC = c.confidence();
    if (a.count > 0 && shareOfA(c.count) >= 1.15f && shareOfA(commonTokens) >= 0.75f &&
        confidenceC >= confidenceA - 0.03f && confidenceC <= confidenceA + 0.03f)
        return 'C';
    // B needs 60 to 90 % of A's number of tokens, and a higher confidence.
    const float shareOfB = shareOfA(b.count);
    return shareOfB >= 0.6f && shareOfB <= 0.9f && b.confidence() > confidenceA + 0.001f ? 'B' : 'A';
}

std::string DualDecodeProbe::description() const {
    const auto text = [](float value) { return platform::numbers::toText(value, /*keepsPointZero=*/true); };
    const auto reading = [&](const Statistics& of) {
        return fmt::format("(n={}, conf={})", of.count, text(of.confidence()));
    };
    return fmt::format("[dual-decode probe] A={} B={} C={} B/A={} C/A={} C-agree={} -> {}", reading(a),
                       reading(b), reading(c), text(shareOfA(b.count)), text(shareOfA(c.count)),
                       text(shareOfA(commonTokens)), chosen());
}

} // namespace vantor
