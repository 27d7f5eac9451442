#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

namespace vantor {

namespace {

constexpr std::int64_t frameSamples = ASRConstants::samplesPerEncoderFrame;
/// The shortest overlap of two windows: 0.48 s.
constexpr std::int64_t minOverlap = 6 * frameSamples;

/// Rounds down to whole frames.
constexpr std::int64_t wholeFrames(std::int64_t samples) { return samples / frameSamples * frameSamples; }

float energyOf(std::span<const float> samples) {
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0f);
}
float rmsOf(std::span<const float> samples) { return std::sqrt(energyOf(samples) / float(samples.size())); }

/// The quietest moment within a stretch of sound.
struct QuietMoment {
    std::int64_t start = 0;
    float energy = 0;
    float median = 0; ///< the median energy of the stretch

    /// Whether the moment has at most this share of the median energy.
    bool isBelow(float share) const { return energy <= share * median; }
};

} // namespace

/// A window may begin with earlier sound: a warm-up, which is decoded to prepare the decoder, or mel context,
/// which only the encoder gets.
std::int64_t ChunkProcessor::PlannedWindow::firstSample() const {
    return start - std::max(warmupSamples, contextSamples);
}

WindowFrames ChunkProcessor::PlannedWindow::frames() const {
    // A warm-up is decoded, too, but not the mel context.
    const std::int64_t decodeStart = warmupSamples > 0 ? firstSample() : start;
    return {.decodeStart = int(decodeStart / frameSamples), .end = int(audioEnd / frameSamples)};
}

ChunkProcessor::ChunkLayout ChunkProcessor::chunkLayout(bool melChunkContext, AsrModelVersion version) const {
    const std::int64_t melContext = melChunkContext ? melContextSamples : 0;
    const std::int64_t windowSamples =
        wholeFrames(std::max(ASRConstants::maxModelSamples - inputMargin - melContext, frameSamples));
    const std::int64_t overlap =
        std::min(windowSamples / 2, std::int64_t(overlapSeconds * ASRConstants::sampleRate));
    // `noMelWarmupPrefixFrames` is the length of the warm-up for windows without mel context.
    const bool canWarmUp = !melChunkContext && versionInfo(version).isV3Family;
    return {.chunkSamples = windowSamples,
            .strideSamples = std::max(windowSamples - wholeFrames(overlap), frameSamples),
            .melContextSamples = melContext,
            .warmupPrefixSamples = canWarmUp ? noMelWarmupPrefixFrames * frameSamples : 0};
}

ChunkProcessor::ChunkStarts ChunkProcessor::regularChunkStarts(std::int64_t strideSamples) const {
    ChunkStarts starts{{.start = 0}};
    for (std::int64_t start = strideSamples; start < totalSamples; start += strideSamples)
        starts.push_back({start});
    return starts;
}

ChunkProcessor::Loudness ChunkProcessor::measureLoudness() const {
    std::vector<float> sums, block(256 * frameSamples);
    for (std::int64_t position = 0; position < totalSamples; position += std::ssize(block)) {
        const auto samples = std::span(block).first(
            std::size_t(std::min<std::int64_t>(std::ssize(block), totalSamples - position)));
        sampleSource->copySamples(samples, position);
        for (std::size_t i = 0; i < samples.size(); i += frameSamples)
            sums.push_back(
                energyOf(samples.subspan(i, std::min<std::size_t>(frameSamples, samples.size() - i))));
    }
    // A frame is silent if its RMS is below 1 % of the loudest frame's, within these limits.
    constexpr float minSilence = 0x1p-15f; // the smallest step of a 16-bit recording
    constexpr float maxSilence = 0.0005f;  // quiet speech in a loud recording isn't silence
    const float loudest = sums.empty() ? 0 : std::sqrt(std::ranges::max(sums) / float(frameSamples));
    return {std::move(sums), std::clamp(loudest * 0.01f, minSilence, maxSilence)};
}

float ChunkProcessor::boundaryEnergyScore(const std::vector<float>& sums, std::int64_t frame) const {
    if (frame < 1 || frame > std::ssize(sums)) return 0;
    const float previousFrameSum = sums[std::size_t(frame - 1)];
    const float frameSum = frame < std::ssize(sums) ? sums[std::size_t(frame)] : 0;
    const std::int64_t start = (frame - 1) * frameSamples;
    const std::int64_t end = std::min((frame + 1) * frameSamples, totalSamples);
    return (previousFrameSum + frameSum) / float(end - start);
}

std::optional<std::int64_t> ChunkProcessor::latestPauseCut(std::int64_t previousStart,
                                                           std::int64_t chunkSamples,
                                                           const Loudness& loudness) const {
    // The cut must be in the last 5 s of the window, so that windows don't get too short.
    constexpr std::int64_t searchedSamples = 5 * ASRConstants::sampleRate;
    const std::vector<float>& sums = loudness.energySums;
    const std::int64_t limit = previousStart + chunkSamples;
    const std::int64_t latest = std::min(totalSamples, limit) - frameSamples;
    const std::int64_t earliest = std::max(limit - searchedSamples, previousStart + frameSamples);
    if (earliest >= latest) return std::nullopt;
    struct PossibleCut {
        std::int64_t position;
        float energy;
    };
    std::vector<PossibleCut> cuts;
    float loudest = 0; // in the whole window
    for (std::int64_t frame = previousStart / frameSamples + 1; frame < std::ssize(sums); ++frame) {
        const std::int64_t position = frame * frameSamples;
        if (position > latest) break;
        const float energy = boundaryEnergyScore(sums, frame);
        loudest = std::max(loudest, energy);
        if (position >= earliest) cuts.push_back({position, energy});
    }
    if (loudest <= 0) return std::nullopt;
    // In a pause, the RMS is below 18 % of the loudest one in the window.
    const float quiet = std::max(std::sqrt(loudest) * 0.18f, loudness.silenceRms);
    const auto isQuiet = [&](const PossibleCut& cut) { return cut.energy <= quiet * quiet; };
    // Cut in the middle of the last pause. Consonants can be as quiet, but are shorter.
    constexpr std::ptrdiff_t minPauseFrames = 5; // 0.4 s
    std::optional<std::int64_t> lastPauseMiddle;
    auto pause = std::ranges::find_if(cuts, isQuiet);
    while (pause != cuts.end()) {
        const auto pauseEnd = std::find_if_not(pause, cuts.end(), isQuiet);
        const std::ptrdiff_t length = pauseEnd - pause;
        if (length >= minPauseFrames) lastPauseMiddle = pause[(length - 1) / 2].position;
        pause = std::find_if(pauseEnd, cuts.end(), isQuiet);
    }
    return lastPauseMiddle;
}

/// A warm-up is earlier sound that is decoded first, to prepare the decoder.
bool ChunkProcessor::shouldUseWarmupPrefix(std::int64_t at, const Loudness& loudness) const {
    constexpr std::size_t testedSamples = 3200, blockSamples = 320; // 200 and 20 ms
    const float clearlyAudible = 6 * loudness.silenceRms;
    if (totalSamples - at < std::int64_t(testedSamples)) return true; // too little sound to tell
    std::vector<float> samples(testedSamples);
    sampleSource->copySamples(samples, at);
    for (std::size_t i = 0; i < testedSamples; i += blockSamples)
        if (rmsOf(std::span(samples).subspan(i, blockSamples)) >= clearlyAudible)
            return true; // the window may start within a word
    return false;
}

ChunkProcessor::ChunkStarts ChunkProcessor::silenceAlignedChunkStarts(const ChunkLayout& layout,
                                                                      const Loudness& loudness,
                                                                      bool canUseWarmupPrefix,
                                                                      bool preferLatePause) const {
    ChunkStarts starts{{.start = 0}};
    if (layout.strideSamples >= totalSamples) return starts;
    for (std::int64_t regularStart = layout.strideSamples; regularStart < totalSamples;
         regularStart += layout.strideSamples) {
        const std::int64_t previousStart = starts.back().start;
        std::optional<std::int64_t> cut;
        if (preferLatePause) cut = latestPauseCut(previousStart, layout.chunkSamples, loudness);
        if (cut) {
            starts.push_back({.start = *cut, .pauseCut = true});
            regularStart = *cut; // the following windows are planned from here
        } else {
            starts.push_back(quietChunkStart(regularStart, previousStart, layout.chunkSamples - minOverlap,
                                             loudness, canUseWarmupPrefix));
        }
    }
    return starts;
}

ChunkProcessor::ChunkStartDecision
ChunkProcessor::quietChunkStart(std::int64_t regularStart, std::int64_t previousStart, std::int64_t maxStride,
                                const Loudness& loudness, bool canUseWarmupPrefix) const {
    const std::vector<float>& sums = loudness.energySums;
    const std::int64_t earliestStart = previousStart + frameSamples, latestStart = previousStart + maxStride;
    const auto quietestWithin = [&](std::int64_t frames) -> std::optional<QuietMoment> {
        const std::int64_t regularFrame = regularStart / frameSamples;
        const std::int64_t firstFrame = std::max(regularFrame - frames, earliestStart / frameSamples);
        const std::int64_t lastFrame =
            std::min({regularFrame + frames, latestStart / frameSamples, (totalSamples - 1) / frameSamples});
        std::vector<float> energies;
        for (std::int64_t frame = firstFrame; frame <= lastFrame; ++frame)
            energies.push_back(boundaryEnergyScore(sums, frame));
        if (energies.empty()) return std::nullopt;
        const auto quietest = std::ranges::min_element(energies);
        QuietMoment moment{.start = (firstFrame + (quietest - energies.begin())) * frameSamples,
                           .energy = *quietest};
        const auto median = energies.begin() + std::ssize(energies) / 2;
        std::ranges::nth_element(energies, median);
        moment.median = *median;
        return moment;
    };

    // Look for a clear pause within 4 s (50 frames) of the regular start: at most 5 % of the median energy
    // there. If there is none, look for a quiet moment within half a second: at most 35 %.
    const std::int64_t fallback = std::min(std::max(earliestStart, wholeFrames(regularStart)), latestStart);
    const auto pause = quietestWithin(50);
    if (!pause || !pause->isBelow(0.05f)) {
        const auto quietMoment = quietestWithin(6);
        return {.start = quietMoment && quietMoment->isBelow(0.35f) ? quietMoment->start : fallback};
    }
    // If this window starts earlier, in the pause, the next window must start earlier, too. This may only
    // move a cut in loud speech from the start of this window to the start of the next one.
    const std::int64_t latestNextStart = pause->start + maxStride;
    const auto isLoud = [&](std::int64_t sample) { // nearly as loud as most of the sound, or louder
        return boundaryEnergyScore(sums, sample / frameSamples) > 0.8f * pause->median;
    };
    const bool onlyMovesCut = pause->median > 0 && pause->start < fallback &&
                              latestNextStart < totalSamples && isLoud(fallback) && isLoud(latestNextStart);
    // If so, the pause isn't worth a warm-up: earlier sound that is decoded to prepare the decoder.
    const bool needsWarmup = canUseWarmupPrefix && shouldUseWarmupPrefix(pause->start, loudness);
    if (onlyMovesCut && needsWarmup) return {.start = fallback};
    return {.start = pause->start, .useWarmupPrefix = needsWarmup, .pauseCut = true};
}

std::int64_t ChunkProcessor::speechEndSamples(const Loudness& loudness) const {
    std::vector<float> block(frameSamples);
    for (std::int64_t end = totalSamples; end > 0; end -= frameSamples) {
        const std::int64_t start = std::max<std::int64_t>(end - frameSamples, 0);
        const auto samples = std::span(block).first(std::size_t(end - start));
        sampleSource->copySamples(samples, start);
        if (rmsOf(samples) >= loudness.silenceRms) return end;
    }
    return totalSamples; // even a silent recording is decoded
}

std::int64_t ChunkProcessor::warmupSamples(const ChunkStarts& starts, std::size_t index,
                                           const ChunkLayout& layout) {
    const ChunkStartDecision& decision = starts[index];
    if (index == 0 || !decision.useWarmupPrefix) return 0;
    const std::int64_t warmup = std::min(decision.start, layout.warmupPrefixSamples);
    if (index + 1 == starts.size()) return warmup;
    // The warm-up, which is earlier sound, and the sound up to the next window must fit into this one.
    const std::int64_t distanceToNext = starts[index + 1].start - decision.start;
    return std::min(warmup, layout.chunkSamples - distanceToNext);
}

ChunkProcessor::PlannedWindow ChunkProcessor::makeWindow(int index, std::int64_t start, std::int64_t warmup,
                                                         std::int64_t chunkSamples,
                                                         std::optional<std::int64_t> speechEnd) const {
    // The warm-up, earlier sound that prepares the decoder, takes some of the window's length.
    const auto endAfterWarmup = [&](std::int64_t warmupLength) {
        return start + std::max(chunkSamples - warmupLength, frameSamples);
    };
    // If the recording's last words don't fill the window, its warm-up gets the rest, as far as there is
    // earlier sound.
    if (start > 0 && speechEnd && *speechEnd > start && endAfterWarmup(warmup) >= totalSamples) {
        const std::int64_t unusedSamples = chunkSamples - (*speechEnd - start);
        warmup = std::max(warmup, std::min(wholeFrames(unusedSamples), wholeFrames(start)));
    }
    const std::int64_t end = endAfterWarmup(warmup);
    // A long warm-up may leave no room for the silence after the last words. Then the recording doesn't end
    // in this window.
    const bool isLast = end >= totalSamples;
    return {.index = index,
            .start = start,
            .warmupSamples = warmup,
            .chunkEnd = std::min(end, totalSamples),
            .audioEnd = isLast ? speechEnd.value_or(totalSamples) : end,
            .isLastChunk = isLast};
}

std::vector<ChunkProcessor::PlannedWindow> ChunkProcessor::plan(AsrModelVersion version, bool melChunkContext,
                                                                bool hasShortEncoders) const {
    return plan(version, melChunkContext, hasShortEncoders, measureLoudness());
}

std::vector<ChunkProcessor::PlannedWindow> ChunkProcessor::plan(AsrModelVersion version, bool melChunkContext,
                                                                bool hasShortEncoders,
                                                                const Loudness& loudness) const {
    const ChunkLayout layout = chunkLayout(melChunkContext, version);
    const bool isV3Family = versionInfo(version).isV3Family;
    // Windows that meet in a pause needn't overlap. So they may be short enough for a faster encoder.
    const ChunkStarts starts =
        isV3Family && !melChunkContext
            ? silenceAlignedChunkStarts(layout, loudness,
                                        /*canUseWarmupPrefix=*/layout.warmupPrefixSamples > 0,
                                        /*preferLatePause=*/hasShortEncoders)
            : regularChunkStarts(layout.strideSamples);
    std::optional<std::int64_t> speechEnd; // set for models that don't get the silence at the end
    if (isV3Family || version == AsrModelVersion::tdtJa) speechEnd = speechEndSamples(loudness);

    std::vector<PlannedWindow> windows;
    for (std::size_t i = 0; windows.empty() || !windows.back().isLastChunk; ++i) {
        // If starts were moved to earlier pauses, sound may be left at the end. Then further windows follow
        // at the usual distance.
        const bool hasPlannedStart = i < starts.size();
        const std::int64_t start =
            hasPlannedStart ? starts[i].start : windows.back().start + layout.strideSamples;
        if (start >= totalSamples) break;
        PlannedWindow window =
            makeWindow(int(i), start, hasPlannedStart ? warmupSamples(starts, i, layout) : 0,
                       layout.chunkSamples, speechEnd);
        // If the next window starts in a pause, this one ends there, so that it may fit a faster encoder.
        if (hasShortEncoders && !window.isLastChunk && i + 1 < starts.size() && starts[i + 1].pauseCut)
            window.audioEnd = std::min(window.audioEnd, starts[i + 1].start);
        if (window.start >= window.audioEnd) break;
        // The mel context is the last moment of sound before the window. A warm-up includes it.
        if (i > 0 && window.warmupSamples == 0) window.contextSamples = layout.melContextSamples;
        windows.push_back(window);
    }
    return windows;
}

} // namespace vantor
