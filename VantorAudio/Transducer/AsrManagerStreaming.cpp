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

/// Returns the index of the first previous token that the new window may correct.
std::optional<int> boundaryOf(const AsrManager::StreamWindow& window, const Pieces& pieces,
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

/// Japanese has no marked words to compare. The new window wins if it reaches further, otherwise the old one.
Dropped reconcileByTime(std::span<const int> previousFrames, int boundary, const NewTokens& current) {
    if (boundary < 1 || current.ids.empty()) return {};
    const int last = *std::ranges::max_element(previousFrames);
    const auto& frames = current.timestamps;
    if (last >= frames.front() && last + jitterFrames < *std::ranges::max_element(frames))
        return {int(previousFrames.size()) - boundary, 0};
    const auto later = std::ranges::find_if(frames, [&](int frame) { return frame > last; });
    return {0, int(later - frames.begin())};
}

/// Tokens between the last word's start and the boundary are final, but the new window may repeat them.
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
    platform::cleanSamples(samples);
    int length = int(samples.size());
    const auto aligned = ASRConstants::calculateEncoderFrames(length) * ASRConstants::samplesPerEncoderFrame;
    if (previous.empty() && aligned <= ASRConstants::maxModelSamples) length = int(aligned);
    if (samples.size() < ASRConstants::maxModelSamples) samples.resize(ASRConstants::maxModelSamples);

    TdtWindowPlacement placement{.isLastChunk = window.isLastChunk, .language = window.language};
    // Without previous tokens, there is no repetition to skip.
    if (previous.empty()) placement.initialTimeIndexOverride = 0;
    std::optional<int> boundary;
    if (hasContext) {
        const auto frames = *window.previousTokenTimestamps;
        boundary = boundaryOf(window, pieces, version);
        const int firstOpen = boundary ? frames[std::size_t(*boundary)] : *std::ranges::max_element(frames);
        placement.emitTokensAfterGlobalFrame =
            std::max(firstOpen - window.globalFrameOffset - jitterFrames, 0);
        placement.initialTimeIndexOverride = 0;
    }
    // With tokens to compare, the whole window is decoded from a fresh state.
    TdtDecoderState fresh = hasContext ? TdtDecoderState(versionInfo(version).decoderLayers) : state;
    const Inference inference = infer(all, {.samples = samples, .originalLength = length}, fresh, placement);
    state = std::move(fresh);
    const TdtHypothesis& output = inference.hypothesis;

    const auto globalFrames = [&](std::vector<int> frames) {
        for (int& frame : frames) frame += window.globalFrameOffset;
        return frames;
    };
    NewTokens current{output.ySequence, globalFrames(output.timestamps), output.tokenConfidences};
    const std::vector<int> suppressedFrames = globalFrames(output.suppressedTimestamps);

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
        // If no words were compared, the window may repeat the last token.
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
