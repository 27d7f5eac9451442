#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"
#include "VantorAudio/Transducer/PlanComparison.h"

#include <algorithm>

namespace vantor {

namespace {

const AppLogger& logger() {
    static const AppLogger instance("ChunkProcessor");
    return instance;
}

} // namespace

/// A plan is one way to cut the recording into windows.
std::vector<ChunkProcessor::PlannedWindow> ChunkProcessor::completePlan(const ChunkStarts& starts,
                                                                        const ChunkLayout& layout,
                                                                        std::int64_t speechEnd) const {
    std::vector<PlannedWindow> windows;
    const auto add = [&](std::int64_t start, std::int64_t warmup) {
        windows.push_back(makeWindow(int(windows.size()), start, warmup, layout.chunkSamples, speechEnd));
    };
    for (std::size_t i = 0; i < starts.size(); ++i) add(starts[i].start, warmupSamples(starts, i, layout));
    // If starts were moved to a pause, the last window may not reach the end of speech.
    while (windows.back().audioEnd < speechEnd) add(windows.back().start + layout.strideSamples, 0);
    // The windows after the end of speech are empty. The last one with sound completes the recording.
    const auto last = std::find_if(windows.rbegin(), windows.rend(), [](const PlannedWindow& window) {
        return window.start < window.audioEnd;
    });
    last->isLastChunk = true;
    return windows;
}

/// Compares three plans, despite "dual" in the name: windows that start in pauses, the same with a warm-up
/// (earlier sound that is decoded to prepare the decoder), and windows at regular distances.
RecognizedTokens ChunkProcessor::processWithDualDecodeArbitration(const Job& job) const {
    constexpr int warmupFrames = 7; // 0.56 s, one or two words
    ChunkLayout layout = chunkLayout(/*melChunkContext=*/false, job.models().version);
    layout.warmupPrefixSamples = warmupFrames * ASRConstants::samplesPerEncoderFrame;
    const std::int64_t speechEnd = speechEndSamples(job.loudness);
    const auto startsAtPauses = [&](bool canUseWarmupPrefix) {
        return silenceAlignedChunkStarts(layout, job.loudness, canUseWarmupPrefix, /*preferLatePause=*/false);
    };

    /// The windows of one plan, and the tokens of those decoded so far.
    struct Candidate {
        std::vector<PlannedWindow> windows;
        std::vector<RecognizedTokens> decoded = {};
    };
    Candidate atPauses{completePlan(startsAtPauses(/*canUseWarmupPrefix=*/false), layout, speechEnd)};
    Candidate withWarmup{completePlan(startsAtPauses(/*canUseWarmupPrefix=*/true), layout, speechEnd)};
    Candidate regular{completePlan(regularChunkStarts(layout.strideSamples), layout, speechEnd)};

    const auto decodeWindow = [&](const PlannedWindow& window) {
        platform::checkCancellation();
        if (window.start >= window.audioEnd) return RecognizedTokens();
        return decode(job, read(window.firstSample(), window.audioEnd), window, /*overlapsNext=*/true);
    };
    const auto reportProgress = [&](std::size_t decodedWindows) {
        if (job.progressHandler)
            job.progressHandler(std::min(double(decodedWindows) / double(atPauses.windows.size()), 1.0));
    };
    // All plans share the first window.
    atPauses.decoded = {decodeWindow(atPauses.windows.front())};
    withWarmup.decoded = regular.decoded = atPauses.decoded;
    reportProgress(1);

    // Up to three more windows of each plan are decoded and compared.
    const std::size_t comparedWindows = std::min<std::size_t>(atPauses.windows.size() - 1, 3);
    PlanComparison comparison;
    for (std::size_t i = 1; i <= comparedWindows; ++i) {
        atPauses.decoded.push_back(decodeWindow(atPauses.windows[i]));
        for (Candidate* const other : {&withWarmup, &regular}) {
            // The other plan may have the same window, and so the same tokens. If it has no window left, it
            // borrows the tokens of `atPauses`, so that the plans can still be compared.
            const bool isDifferent = i < other->windows.size() && other->windows[i] != atPauses.windows[i];
            other->decoded.push_back(isDifferent ? decodeWindow(other->windows[i]) : atPauses.decoded[i]);
        }
        comparison.atPauses.add(atPauses.decoded[i]);
        comparison.withWarmup.add(withWarmup.decoded[i]);
        comparison.regular.add(regular.decoded[i]);
        comparison.commonTokens +=
            PlanComparison::countCommonTokens(atPauses.decoded[i], regular.decoded[i], overlapSeconds);
    }
    logger().debug(comparison.description());
    const WindowPlan bestPlan = comparison.best();
    Candidate& best = bestPlan == WindowPlan::atPauses     ? atPauses
                      : bestPlan == WindowPlan::withWarmup ? withWarmup
                                                           : regular;
    const std::vector<PlannedWindow>& windows = best.windows;
    std::vector<RecognizedTokens>& decoded = best.decoded;
    if (comparedWindows > 0) reportProgress(decoded.size());

    // If the best plan has fewer windows than were compared, `decoded` ends with tokens of `atPauses`.
    const std::size_t windowCount = std::max(decoded.size(), windows.size());
    const auto reportTokens = [&](std::size_t i) {
        job.report(i, windowCount, i < windows.size() ? windows[i] : atPauses.windows[i], decoded[i]);
    };
    for (std::size_t i = 0; i < decoded.size(); ++i) reportTokens(i);
    while (decoded.size() < windows.size()) {
        decoded.push_back(decodeWindow(windows[decoded.size()]));
        reportProgress(decoded.size());
        reportTokens(decoded.size() - 1);
    }

    RecognizedTokens tokens = job.merged(decoded, windows);
    std::ranges::stable_sort(tokens, {}, &RecognizedToken::timestamp);
    if (decoded.size() < 2) return tokens;
    return TokenMerge::collapseSeamWordDuplicates(tokens, job.vocabulary(), overlapSeconds);
}

} // namespace vantor
