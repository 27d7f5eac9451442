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

/// The tokens of a new window. Frames count from the start of the stream.
struct NewTokens {
    std::vector<int> ids, timestamps;
    std::vector<float> confidences;

    void dropFirst(int count) {
        ids.erase(ids.begin(), ids.begin() + count);
        timestamps.erase(timestamps.begin(), timestamps.begin() + count);
        confidences.erase(confidences.begin(), confidences.begin() + count);
    }
    bool repeats(std::size_t index, int token, int frame) const {
        return ids[index] == token && std::abs(timestamps[index] - frame) <= frameTolerance;
    }
};

/// Returns the index of the first previous token that the new window is expected to correct. This is usually
/// the start of the last word. In Japanese, it is the first token of the last second. Empty if there is none.
std::optional<int> firstCorrectableToken(const AsrManager::StreamWindow& window, const Pieces& pieces,
                                         AsrModelVersion version) {
    const auto frames = *window.previousTokenTimestamps;
    if (frames.size() != pieces.size()) return std::nullopt;
    std::optional<int> boundary;
    if (version == AsrModelVersion::tdtJa) {
        const int first = std::max(*std::ranges::max_element(frames) - stabilityFrames,
                                   window.globalFrameOffset + stabilityFrames);
        const auto found = std::ranges::find_if(frames, [&](int frame) { return frame >= first; });
        if (found != frames.begin() && found != frames.end())
            boundary = std::max(int(found - frames.begin()), window.previousWindowTokenStart);
    } else {
        boundary = trailingWordStartIndex(pieces);
    }
    if (boundary) boundary = std::max(*boundary, window.stableTokenFloor);
    return boundary && *boundary < int(pieces.size()) ? boundary : std::nullopt;
}

/// Resolves an overlap in Japanese text, where words aren't marked. If the new window reaches further, it
/// replaces the old tokens from `boundary` on. Otherwise, only its tokens after the last old one are added.
Dropped reconcileByTime(std::span<const int> previousFrames, int boundary, const NewTokens& current) {
    if (boundary < 1 || current.ids.empty()) return {};
    const int last = *std::ranges::max_element(previousFrames);
    const auto& frames = current.timestamps;
    if (last >= frames.front() && last + jitterFrames < *std::ranges::max_element(frames))
        return {int(previousFrames.size()) - boundary, 0};
    const auto later = std::ranges::find_if(frames, [&](int frame) { return frame > last; });
    return {0, int(later - frames.begin())};
}

/// The last word may begin with tokens that are already final. Returns how many of these the new window
/// repeats: either all of them or none.
int countRepeatedStableTokens(const AsrManager::StreamWindow& window, const Pieces& pieces, int boundary,
                              const NewTokens& current) {
    const int start = trailingWordStartIndex(pieces).value_or(boundary), count = boundary - start;
    if (count <= 0 || int(current.ids.size()) < count) return 0;
    for (int i = 0; i < count; ++i) {
        const std::size_t previous = std::size_t(start + i);
        if (!current.repeats(std::size_t(i), window.previousTokens[previous],
                             (*window.previousTokenTimestamps)[previous]))
            return 0;
    }
    return count;
}

} // namespace

AsrManager::StreamChunk AsrManager::transcribeChunk(const StreamWindow& window,
                                                    TdtDecoderState& state) const {
    const Loaded all = requireLoaded();
    const AsrModelVersion version = all.models->version;
    const TokenPieces& vocabulary = all.text->vocabulary;
    const std::span<const int> previous = window.previousTokens;
    const Pieces pieces = piecesOf(previous, vocabulary);
    const bool hasContext =
        !previous.empty() && window.previousTokenTimestamps && !window.previousTokenTimestamps->empty();

    std::vector<float> samples(window.samples.begin(), window.samples.end());
    platform::replaceInvalidSamples(samples);
    // Without previous tokens, the length is rounded up to whole encoder frames.
    int length = int(samples.size());
    const auto aligned = ASRConstants::calculateEncoderFrames(length) * ASRConstants::samplesPerEncoderFrame;
    if (previous.empty() && aligned <= ASRConstants::maxModelSamples) length = int(aligned);
    if (samples.size() < ASRConstants::maxModelSamples) samples.resize(ASRConstants::maxModelSamples);

    TdtWindowPlacement placement{.isLastChunk = window.isLastChunk, .language = window.language};
    // Without previous tokens, nothing can be repeated, so decoding begins at the first frame.
    if (previous.empty()) placement.initialTimeIndexOverride = 0;
    std::optional<int> boundary;
    if (hasContext) {
        const auto frames = *window.previousTokenTimestamps;
        boundary = firstCorrectableToken(window, pieces, version);
        const int firstCorrectableFrame =
            boundary ? frames[std::size_t(*boundary)] : *std::ranges::max_element(frames);
        placement.emitTokensAfterGlobalFrame =
            std::max(firstCorrectableFrame - window.globalFrameOffset - jitterFrames, 0);
        placement.initialTimeIndexOverride = 0;
    }
    // The previous tokens show what the windows have in common, so the whole window is decoded from a fresh
    // state.
    TdtDecoderState fresh = hasContext ? TdtDecoderState(versionInfo(version).decoderLayers) : state;
    const Inference inference = infer(all, {.samples = samples, .originalLength = length}, fresh, placement);
    state = std::move(fresh);
    const TdtHypothesis& output = inference.hypothesis;

    // The decoder counts frames from the window's start. Here they count from the stream's.
    const auto globalFrames = [&](std::vector<int> frames) {
        for (int& frame : frames) frame += window.globalFrameOffset;
        return frames;
    };
    NewTokens current{output.ySequence, globalFrames(output.timestamps), output.tokenConfidences};
    const std::vector<int> suppressedFrames = globalFrames(output.suppressedTimestamps);

    // Compare the words at the seam, to decide which tokens to drop on each side.
    Dropped dropped;
    std::size_t keptCount = previous.size();
    const bool isJapanese = version == AsrModelVersion::tdtJa;
    if (boundary) {
        if (isJapanese) {
            dropped = reconcileByTime(*window.previousTokenTimestamps, *boundary, current);
        } else {
            current.dropFirst(countRepeatedStableTokens(window, pieces, *boundary, current));
            dropped = reconcileFinalWindowSeam(
                {previous, *window.previousTokenTimestamps, pieces}, *boundary,
                {current.ids, current.timestamps, piecesOf(current.ids, vocabulary)},
                {output.suppressedTokens, suppressedFrames, piecesOf(output.suppressedTokens, vocabulary)},
                window.stableTokenFloor);
            keptCount = std::size_t(*boundary);
        }
        keptCount = std::min(keptCount, previous.size() - std::size_t(dropped.previous));
        current.dropFirst(dropped.current);
        if (dropped != Dropped{})
            logger().debug(fmt::format("Window seam: dropped {} trailing previous token(s), {} leading "
                                       "current token(s)",
                                       dropped.previous, dropped.current));
    }

    // Then look for repeated tokens among the others.
    const std::span<const int> kept = previous.first(keptCount);
    if (!kept.empty() && !current.ids.empty()) {
        TokenOverlap overlap{.previous = kept,
                             .current = current.ids,
                             .maxOverlap = 12,
                             .boundarySearchFrames = config_.tdtConfig.boundarySearchFrames};
        const auto frames = window.previousTokenTimestamps;
        const bool hasFrames = frames && frames->size() == previous.size();
        if (frames) overlap.frameTolerance = frameTolerance;
        if (hasFrames) {
            overlap.previousTimestamps = frames->first(keptCount);
            overlap.currentTimestamps = current.timestamps;
        }
        const int repeated = countDuplicateTokens(overlap, all.text->punctuationTokenIds);
        current.dropFirst(repeated);
        // Words were not compared here, so the window may still repeat the last token.
        if (repeated == 0 && hasFrames && (!boundary || isJapanese)) {
            const int frame = (*frames)[keptCount - 1];
            if (current.repeats(0, kept.back(), frame) && current.timestamps.front() <= frame + jitterFrames)
                current.dropFirst(1);
        }
    }
    for (int& frame : current.timestamps) frame -= window.globalFrameOffset;
    return {dropped.previous, std::move(current.ids), std::move(current.timestamps),
            std::move(current.confidences), inference.encoderSequenceLength};
}

int AsrManager::stableStreamingTokenCount(std::span<const int> tokens,
                                          std::span<const int> timestamps) const {
    const Loaded all = loaded();
    return stableTokenCount(piecesOf(tokens, all.text->vocabulary), timestamps,
                            all.models ? std::optional(all.models->version) : std::nullopt);
}

} // namespace vantor
