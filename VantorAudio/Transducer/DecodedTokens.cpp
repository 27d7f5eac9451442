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

/// Returns how many frames late the network reports a token.
int emissionDelayFrames() {
    const auto text = platform::environment::get("TDT_EMISSION_DELAY_FRAMES");
    const auto frames = text ? platform::numbers::parseInteger(*text, /*allowPlus=*/true) : std::nullopt;
    return frames && std::in_range<int>(*frames) ? int(*frames) : 1;
}

} // namespace

DecodedTokens droppingUnknownTokens(DecodedTokens tokens, const TokenPieces& vocabulary) {
    const auto withoutUnknown = [&]<class T>(const std::vector<T>& list) {
        if (list.size() != tokens.ids.size()) return list; // such as `durations`, if these are unknown
        std::vector<T> kept;
        for (std::size_t i = 0; i < list.size(); ++i)
            if (!isUnknown(tokens.ids[i], vocabulary)) kept.push_back(list[i]);
        return kept;
    };
    return {.ids = withoutUnknown(tokens.ids),
            .timestamps = withoutUnknown(tokens.timestamps),
            .confidences = withoutUnknown(tokens.confidences),
            .durations = withoutUnknown(tokens.durations)};
}

std::vector<TokenTiming> createTokenTimings(const DecodedTokens& tokens, const TokenPieces& vocabulary) {
    constexpr double frameSeconds = ASRConstants::secondsPerEncoderFrame;
    const std::size_t count = tokens.ids.size();
    if (tokens.timestamps.size() != count || tokens.confidences.size() != count) return {};
    // If there are too few durations, the tokens without one are left out.
    const bool hasDurations = !tokens.durations.empty();
    std::vector<std::size_t> order(hasDurations ? std::min(count, tokens.durations.size()) : count);
    std::iota(order.begin(), order.end(), std::size_t(0));
    std::ranges::stable_sort(order, {}, [&](std::size_t i) { return tokens.timestamps[i]; });

    const std::int64_t delay = emissionDelayFrames();
    const auto startOf = [&](std::size_t i) {
        return double(std::max<std::int64_t>(tokens.timestamps[i] - delay, 0)) * frameSeconds;
    };
    std::vector<TokenTiming> timings;
    timings.reserve(order.size());
    for (std::size_t i = 0; i < order.size(); ++i) {
        const std::size_t token = order[i];
        const int id = tokens.ids[token], duration = hasDurations ? tokens.durations[token] : 0;
        const double start = startOf(token);
        // A token of unknown duration lasts until the next one begins.
        double end = start + frameSeconds;
        if (duration > 0)
            end = start + duration * frameSeconds;
        else if (i + 1 < order.size())
            end = std::max(end, startOf(order[i + 1]));
        const auto piece = vocabulary.find(id);
        timings.push_back({piece == vocabulary.end() ? fmt::format("token_{}", id)
                                                     : platform::text::replacing(piece->second, "▁", " "),
                           id, start, end, tokens.confidences[token]});
    }
    return timings;
}

float calculateConfidence(const DecodedTokens& tokens, bool isTextEmpty) {
    if (isTextEmpty) return ASRConstants::minConfidence;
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
    std::vector<int> expressible(ids.begin(), ids.end());
    std::erase_if(expressible, [&](int id) { return isUnknown(id, vocabulary); });
    return decodeTokens(expressible, vocabulary);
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
    // At the seam, where the two lists are joined, a punctuation mark may be repeated on its own.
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
    // The tokens directly at the seam may differ. Look for a repetition near it.
    constexpr int searchedPreviousTokens = 15;
    if (const auto match = SequenceMatcher::findBoundedSubstringMatch(
            previous, current, searchedPreviousTokens, overlap.searchedCurrentTokens, isSame)) {
        logger().debug(fmt::format("Found duplicate sequence length={} at currStart={} (boundarySearch={})",
                                   match->length, match->rightStartIndex, overlap.searchedCurrentTokens));
        return removed + match->rightStartIndex + match->length;
    }
    return removed;
}

} // namespace vantor
