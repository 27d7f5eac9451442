#include "VantorAudio/Transducer/AsrManager.h"

#include "Platform/Audio/SampleConverter.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Transducer/WindowSeam.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

namespace vantor {

using namespace WindowSeam;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("ASR");
    return instance;
}

/// The tokens of a new window. The timestamps are frames, counted from the start of the stream.
struct NewTokens {
    std::vector<int> ids, timestamps;
    std::vector<float> confidences;

    void dropFirst(int count) {
        ids.erase(ids.begin(), ids.begin() + count);
        timestamps.erase(timestamps.begin(), timestamps.begin() + count);
        confidences.erase(confidences.begin(), confidences.begin() + count);
    }
};

/// Implements `firstReplaceableToken` for Japanese text, which has no marks between words.
///
/// A window's first and last second are unreliable, because the words before and after them are missing. So
/// the new window may replace tokens from the previous window's last second, except those that are also in
/// the new window's first second.
std::optional<int> firstReplaceableJapaneseToken(const AsrManager::StreamWindow& window) {
    const auto frames = *window.previousTokenTimestamps;
    const int firstFrame = std::max(*std::ranges::max_element(frames) - unstableFrames,
                                    window.globalFrameOffset + unstableFrames);
    const auto first = std::ranges::find_if(frames, [&](int frame) { return frame >= firstFrame; });
    // At least one old token must stay, and at least one must be replaceable.
    if (first == frames.begin() || first == frames.end()) return std::nullopt;
    return std::max(int(first - frames.begin()), window.previousWindowTokenStart);
}

/// Returns the index of the first old token that the new window may replace, if there is one. Usually, the
/// last word starts there. This is the seam, where new tokens are joined to the old ones.
std::optional<int> firstReplaceableToken(const AsrManager::StreamWindow& window, const Pieces& pieces,
                                         AsrModelVersion version) {
    if (window.previousTokenTimestamps->size() != pieces.size()) return std::nullopt;
    std::optional<int> first = version == AsrModelVersion::tdtJa ? firstReplaceableJapaneseToken(window)
                                                                 : trailingWordStartIndex(pieces);
    if (first) first = std::max(*first, window.stableTokenFloor); // the tokens before are final
    return first && *first < int(pieces.size()) ? first : std::nullopt;
}

/// Decides what to drop in Japanese text, where words can't be compared. If the new tokens overlap the old
/// ones and reach further, they replace them from `firstReplaceable` on. Otherwise, all old tokens stay, and
/// only the new ones after them are used.
DropCounts reconcileByTime(std::span<const int> oldFrames, int firstReplaceable, const NewTokens& newTokens) {
    if (firstReplaceable < 1 || newTokens.ids.empty()) return {};
    const int lastOldFrame = *std::ranges::max_element(oldFrames);
    const auto& frames = newTokens.timestamps;
    const bool overlaps = frames.front() <= lastOldFrame;
    const bool reachesFurther = *std::ranges::max_element(frames) > lastOldFrame + jitterFrames;
    if (overlaps && reachesFurther) return {.fromOld = int(oldFrames.size()) - firstReplaceable};
    const auto later = std::ranges::find_if(frames, [&](int frame) { return frame > lastOldFrame; });
    return {.fromNew = int(later - frames.begin())};
}

/// The last word may begin with stable tokens, which can't be replaced any more. Returns how many of these
/// the new window repeats: either all of them or none.
int countRepeatedStableTokens(const AsrManager::StreamWindow& window, const Pieces& pieces,
                              int firstReplaceable, const NewTokens& newTokens) {
    const int wordStart = trailingWordStartIndex(pieces).value_or(firstReplaceable);
    const int count = firstReplaceable - wordStart;
    if (count <= 0 || int(newTokens.ids.size()) < count) return 0;
    for (std::size_t i = 0; i < std::size_t(count); ++i) {
        const std::size_t old = std::size_t(wordStart) + i;
        const int shift = newTokens.timestamps[i] - (*window.previousTokenTimestamps)[old];
        if (newTokens.ids[i] != window.previousTokens[old] || std::abs(shift) > frameTolerance) return 0;
    }
    return count;
}

/// Whether the first new token is the old one from that frame, heard again.
bool beginsWith(const NewTokens& newTokens, int oldToken, int oldFrame) {
    if (newTokens.ids.empty() || newTokens.ids.front() != oldToken) return false;
    const int shift = newTokens.timestamps.front() - oldFrame;
    // A later token is more likely to be new, so the limit for a shift forwards is lower.
    return shift >= -frameTolerance && shift <= jitterFrames;
}

} // namespace

AsrManager::TokenChange AsrManager::transcribeChunk(const StreamWindow& window,
                                                    TdtDecoderState& state) const {
    const Loaded loaded = requireLoaded();
    const AsrModelVersion version = loaded.models->version;
    const TokenPieces& vocabulary = loaded.tokenInfo->vocabulary;
    const std::span<const int> oldTokens = window.previousTokens;
    const auto oldFrames = window.previousTokenTimestamps.value_or(std::span<const int>());
    const Pieces oldPieces = piecesOf(oldTokens, vocabulary);

    std::vector<float> samples(window.samples.begin(), window.samples.end());
    platform::replaceInvalidSamples(samples);
    // A stream's first window is treated like a whole recording in `transcribe`.
    const int length = oldTokens.empty() ? roundedUpToFrames(std::ssize(samples)) : int(samples.size());
    if (samples.size() < ASRConstants::maxModelSamples) samples.resize(ASRConstants::maxModelSamples);

    // The window begins with sound that the previous one had, too. If the times of the old tokens are known,
    // this overlap is decoded again, from a fresh state, and its tokens before the seam are suppressed.
    const bool decodesOverlap = !oldTokens.empty() && !oldFrames.empty();
    TdtWindowOptions options{.isLastChunk = window.isLastChunk,
                             .globalFrameOffset = window.globalFrameOffset,
                             .language = window.language};
    // Decode from the window's first frame. Only if the times of the old tokens are unknown, the decoder
    // calculates where to begin.
    const bool lacksOldTimes = !oldTokens.empty() && oldFrames.empty();
    if (!lacksOldTimes) options.initialTimeIndexOverride = 0;
    std::optional<int> firstReplaceable; // the first old token that this window may replace
    if (decodesOverlap) {
        firstReplaceable = firstReplaceableToken(window, oldPieces, version);
        const int seamFrame = firstReplaceable ? oldFrames[std::size_t(*firstReplaceable)]
                                               : *std::ranges::max_element(oldFrames);
        options.emitTokensAfterGlobalFrame = seamFrame - jitterFrames;
    }
    TdtDecoderState newState = decodesOverlap ? TdtDecoderState(versionInfo(version).decoderLayers) : state;
    const Inference inference =
        infer(loaded, {.samples = samples, .originalLength = length}, newState, options);
    state = std::move(newState);
    const TdtHypothesis& output = inference.hypothesis;
    NewTokens newTokens{output.ySequence, output.timestamps, output.tokenConfidences};

    // Decide which tokens to drop on each side of the seam. In Japanese text, which has no marks between
    // words, the times of the tokens decide.
    const bool comparesWords = firstReplaceable && version != AsrModelVersion::tdtJa;
    DropCounts dropped;
    if (comparesWords) {
        newTokens.dropFirst(countRepeatedStableTokens(window, oldPieces, *firstReplaceable, newTokens));
        dropped = reconcileFinalWindowSeam( // for any window, despite its name
            {oldTokens, oldFrames, oldPieces}, *firstReplaceable,
            {newTokens.ids, newTokens.timestamps, piecesOf(newTokens.ids, vocabulary)},
            /*newBeforeSeam=*/
            {output.suppressedTokens, output.suppressedTimestamps,
             piecesOf(output.suppressedTokens, vocabulary)},
            window.stableTokenFloor); // the number of old tokens that are final
    } else if (firstReplaceable) {
        dropped = reconcileByTime(oldFrames, *firstReplaceable, newTokens);
    }
    newTokens.dropFirst(dropped.fromNew);
    if (dropped != DropCounts{})
        logger().debug(fmt::format("Window seam: dropped {} trailing previous token(s), {} leading "
                                   "current token(s)",
                                   dropped.fromOld, dropped.fromNew));

    // The new tokens may still begin with some that repeat old ones. The comparison of words has already
    // checked the old tokens from `firstReplaceable` on.
    std::size_t uncheckedCount = oldTokens.size() - std::size_t(dropped.fromOld);
    if (comparesWords) uncheckedCount = std::min(uncheckedCount, std::size_t(*firstReplaceable));
    if (uncheckedCount > 0 && !newTokens.ids.empty()) {
        const int searchedTokens = config_.tdtConfig.boundarySearchFrames; // tokens, despite the name
        TokenOverlap overlap{.previous = oldTokens.first(uncheckedCount),
                             .current = newTokens.ids,
                             .maxOverlap = 12, // several words
                             .searchedCurrentTokens = searchedTokens};
        const bool hasFrames = oldFrames.size() == oldTokens.size();
        if (hasFrames) {
            overlap.previousTimestamps = oldFrames.first(uncheckedCount);
            overlap.currentTimestamps = newTokens.timestamps;
            overlap.frameTolerance = frameTolerance;
        }
        const int repeated = countDuplicateTokens(overlap, loaded.tokenInfo->punctuationTokenIds);
        newTokens.dropFirst(repeated);
        // `countDuplicateTokens` finds a single repeated token only if it is punctuation.
        if (repeated == 0 && hasFrames && !comparesWords &&
            beginsWith(newTokens, oldTokens[uncheckedCount - 1], oldFrames[uncheckedCount - 1]))
            newTokens.dropFirst(1);
    }
    for (int& frame : newTokens.timestamps) frame -= window.globalFrameOffset;
    return {.droppedPreviousTokens = dropped.fromOld,
            .tokens = std::move(newTokens.ids),
            .timestamps = std::move(newTokens.timestamps),
            .confidences = std::move(newTokens.confidences),
            .encoderSequenceLength = inference.encoderSequenceLength};
}

int AsrManager::stableStreamingTokenCount(std::span<const int> tokens,
                                          std::span<const int> timestamps) const {
    const auto [models, tokenInfo] = loaded(); // after `cleanup`, there are no models
    return stableTokenCount(piecesOf(tokens, tokenInfo->vocabulary), timestamps,
                            models ? std::optional(models->version) : std::nullopt);
}

} // namespace vantor
