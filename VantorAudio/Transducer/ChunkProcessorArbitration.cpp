#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"
#include "VantorAudio/Transducer/DualDecode.h"

#include <algorithm>

namespace vantor {

namespace {

const AppLogger& logger() {
    static const AppLogger instance("ChunkProcessor");
    return instance;
}

} // namespace

RecognizedTokens ChunkProcessor::processWithDualDecodeArbitration(const Job& job) const {
    using Windows = std::vector<PlannedWindow>;
    ChunkLayout layout = chunkLayout(false, job.models().version);
    // Only plan B uses this warm-up of 0.56 s.
    layout.warmupPrefixSamples = 7 * ASRConstants::samplesPerEncoderFrame;
    const std::int64_t speechEnd = speechEndSamples(job.levels);
    const auto windowsOf = [&](const StartDecisions& starts) {
        Windows windows;
        const auto add = [&](std::int64_t start, std::int64_t warmup) {
            windows.push_back(makeWindow(int(windows.size()), start, warmup, layout.chunkSamples, speechEnd));
        };
        for (std::size_t i = 0; i < starts.size(); ++i)
            add(starts[i].start, warmupSamples(starts, i, layout));
        // If starts were moved to a pause, the last window may not reach the end of speech.
        while (windows.back().audioEnd < speechEnd) add(windows.back().start + layout.strideSamples, 0);
        // The windows after the end of speech are empty. The last one with sound completes the recording.
        const auto last = std::find_if(windows.rbegin(), windows.rend(), [](const PlannedWindow& window) {
            return window.start < window.audioEnd;
        });
        last->isLastChunk = true;
        return windows;
    };
    const Windows a = windowsOf(silenceAlignedChunkStarts(layout, job.levels, false, false)),
                  b = windowsOf(silenceAlignedChunkStarts(layout, job.levels, true, false)),
                  c = windowsOf(regularChunkStarts(layout.strideSamples));

    const auto decodeWindow = [&](const PlannedWindow& window) {
        if (window.start >= window.audioEnd) return RecognizedTokens();
        return decode(job, read(window.firstSample(), window.audioEnd), window, true);
    };
    const auto reportProgress = [&](std::size_t windows) {
        if (job.progressHandler) job.progressHandler(std::min(double(windows) / double(a.size()), 1.0));
    };
    std::vector<RecognizedTokens> decoded{decodeWindow(a.front())};
    reportProgress(1);

    // All plans share the first window. Up to three more windows are decoded in each way and compared.
    const std::size_t probes = std::min<std::size_t>(a.size() - 1, 3);
    DualDecodeProbe probe;
    std::vector<RecognizedTokens> decodedA, decodedB, decodedC;
    for (std::size_t i = 1; i <= probes; ++i) {
        platform::checkCancellation();
        decodedA.push_back(decodeWindow(a[i]));
        // Plans often have the same window, which then needn't be decoded again.
        const auto decodeUnlessSame = [&](const Windows& plan) {
            return i < plan.size() && plan[i] != a[i] ? decodeWindow(plan[i]) : decodedA.back();
        };
        decodedB.push_back(decodeUnlessSame(b));
        decodedC.push_back(decodeUnlessSame(c));
        probe.a.add(decodedA.back());
        probe.b.add(decodedB.back());
        probe.c.add(decodedC.back());
        probe.commonTokens +=
            DualDecodeProbe::countCommonTokens(decodedA.back(), decodedC.back(), overlapSeconds);
    }
    logger().debug(probe.description());
    const char chosen = probe.chosen();
    const Windows& plan = chosen == 'A' ? a : chosen == 'B' ? b : c;
    std::ranges::copy(chosen == 'A'   ? decodedA
                      : chosen == 'B' ? decodedB
                                      : decodedC,
                      std::back_inserter(decoded));
    if (probes > 0) reportProgress(probes + 1);

    std::vector<std::optional<WindowFrames>> frames;
    for (const PlannedWindow& window : plan) frames.emplace_back(window.frames());
    // More windows may have been decoded than the chosen plan has.
    frames.resize(std::max(decoded.size(), plan.size()));
    const auto report = [&](std::size_t i) {
        job.report(int(i), frames.size(), frames[i] ? *frames[i] : a[i].frames(), decoded[i]);
    };
    for (std::size_t i = 0; i < decoded.size(); ++i) report(i);
    while (decoded.size() < plan.size()) {
        platform::checkCancellation();
        decoded.push_back(decodeWindow(plan[decoded.size()]));
        reportProgress(decoded.size());
        report(decoded.size() - 1);
    }

    RecognizedTokens tokens = job.merged(decoded, frames);
    std::ranges::stable_sort(tokens, {}, &RecognizedToken::timestamp);
    if (decoded.size() < 2) return tokens;
    return TokenMerge::collapseSeamWordDuplicates(tokens, job.vocabulary(), overlapSeconds);
}

} // namespace vantor
