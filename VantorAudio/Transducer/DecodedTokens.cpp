#include "VantorAudio/Transducer/DecodedTokens.h"

#include "Platform/System/Environment.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/SequenceMatcher.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>

namespace vantor {
namespace {

const AppLogger& logger() {
    static const AppLogger instance("ASR");
    return instance;
}

bool isUnknown(int id, const TokenPieces& vocabulary) {
    const auto piece = vocabulary.find(id);
    return piece != vocabulary.end() && piece->second == ASRConstants::sentencePieceUnknownToken;
}

int emissionDelayFrames() {
    const auto text = platform::environment::get("TDT_EMISSION_DELAY_FRAMES");
    const auto frames = text ? platform::numbers::parseInteger(*text, true) : std::nullopt;
    return frames && std::in_range<int>(*frames) ? int(*frames) : 1;
}

} // namespace

DecodedTokens droppingUnknownTokens(DecodedTokens tokens, const TokenPieces& vocabulary) {
    const std::vector<int> ids = tokens.ids;
    const auto drop = [&](auto& list) {
        if (list.size() != ids.size()) return;
        std::size_t i = 0;
        std::erase_if(list, [&](const auto&) { return isUnknown(ids[i++], vocabulary); });
    };
    drop(tokens.timestamps);
    drop(tokens.confidences);
    drop(tokens.durations);
    drop(tokens.ids);
    return tokens;
}

std::vector<TokenTiming> createTokenTimings(const DecodedTokens& tokens, const TokenPieces& vocabulary) {
    constexpr double frameSeconds = ASRConstants::secondsPerEncoderFrame;
    const std::size_t count = tokens.ids.size();
    if (tokens.timestamps.size() != count || tokens.confidences.size() != count) return {};
    std::vector<std::size_t> order(tokens.durations.empty() ? count
                                                            : std::min(count, tokens.durations.size()));
    std::iota(order.begin(), order.end(), std::size_t(0));
    std::ranges::stable_sort(order, {}, [&](std::size_t i) { return tokens.timestamps[i]; });

    const std::int64_t delay = emissionDelayFrames();
    const auto startOf = [&](std::size_t i) {
        return double(std::max<std::int64_t>(tokens.timestamps[i] - delay, 0)) * frameSeconds;
    };
    std::vector<TokenTiming> timings;
    timings.reserve(order.size());
    for (auto i = order.begin(); i != order.end(); ++i) {
        const int id = tokens.ids[*i], duration = tokens.durations.empty() ? 0 : tokens.durations[*i];
        const double start = startOf(*i);
        // A token of unknown duration lasts until the next one begins.
        double end = start + frameSeconds;
        if (duration > 0)
            end = start + duration * frameSeconds;
        else if (i + 1 != order.end())
            end = std::max(end, startOf(i[1]));
        const auto piece = vocabulary.find(id);
        timings.push_back({piece == vocabulary.end() ? fmt::format("token_{}", id)
                                                     : platform::text::replacing(piece->second, "▁", " "),
                           id, start, end, tokens.confidences[*i]});
    }
    return timings;
}

float calculateConfidence(const DecodedTokens& tokens, bool isEmpty) {
    if (isEmpty) return ASRConstants::minConfidence;
    const std::vector<float>& confidences = tokens.confidences;
    if (confidences.empty() || confidences.size() != tokens.ids.size()) {
        logger().warning("Expected token confidences but got none - this should not happen");
        return 0.5f;
    }
    const float sum = std::accumulate(confidences.begin(), confidences.end(), 0.0f);
    return std::clamp(sum / float(confidences.size()), ASRConstants::minConfidence,
                      ASRConstants::maxConfidence);
}

std::string convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary) {
    std::vector<int> known(ids.begin(), ids.end());
    std::erase_if(known, [&](int id) { return isUnknown(id, vocabulary); });
    return decodeTokens(known, vocabulary);
}

int countDuplicateTokens(const TokenOverlap& overlap, const std::set<int>& punctuationTokens) {
    struct TimedToken {
        int id, timestamp; ///< the timestamp is -1 if unknown
    };
    const auto timed = [](std::span<const int> ids, const std::optional<std::span<const int>>& frames) {
        std::vector<TimedToken> tokens;
        for (std::size_t i = 0; i < ids.size(); ++i)
            tokens.push_back({ids[i], frames && frames->size() == ids.size() ? (*frames)[i] : -1});
        return tokens;
    };
    const std::vector<TimedToken> previous = timed(overlap.previous, overlap.previousTimestamps);
    std::vector<TimedToken> current = timed(overlap.current, overlap.currentTimestamps);
    // A punctuation mark at the seam may be repeated on its own.
    int removed = 0;
    if (!previous.empty() && !current.empty() && previous.back().id == current.front().id &&
        punctuationTokens.contains(current.front().id)) {
        current.erase(current.begin());
        removed = 1;
    }
    const auto isSame = [&](const TimedToken& a, const TimedToken& b) {
        return a.id == b.id && (a.timestamp == -1 || b.timestamp == -1 ||
                                std::abs(a.timestamp - b.timestamp) <= overlap.frameTolerance);
    };
    if (const auto match =
            SequenceMatcher::findSuffixPrefixMatch(previous, current, overlap.maxOverlap, isSame)) {
        logger().debug(fmt::format("Found exact suffix-prefix overlap of length {}", match->length));
        return removed + match->length;
    }
    // Look for the repetition among the last 15 previous tokens.
    const int searched = std::min(int(previous.size()), 15);
    if (const auto match = SequenceMatcher::findBoundedSubstringMatch(previous, current, searched,
                                                                      overlap.boundarySearchFrames, isSame)) {
        logger().debug(fmt::format("Found duplicate sequence length={} at currStart={} (boundarySearch={})",
                                   match->length, match->rightStartIndex, overlap.boundarySearchFrames));
        return removed + match->rightStartIndex + match->length;
    }
    return removed;
}

} // namespace vantor
