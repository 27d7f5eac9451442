#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

namespace vantor {

namespace {

constexpr std::int64_t frame = ASRConstants::samplesPerEncoderFrame;
/// The shortest overlap of two windows: 0.48 s.
constexpr std::int64_t minOverlap = 6 * frame;

constexpr std::int64_t wholeFrames(std::int64_t samples) { return samples / frame * frame; }

float energyOf(std::span<const float> samples) {
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0f);
}
float rmsOf(std::span<const float> samples) { return std::sqrt(energyOf(samples) / float(samples.size())); }

/// The quietest moment near a position, and the median loudness there.
struct QuietMoment {
    std::int64_t start = 0;
    float energy = 0, median = 0;
    bool isFound = false;

    /// Whether the moment has at most this share of the median energy.
    bool isBelow(float share) const { return isFound && energy <= (median > 0 ? share * median : 0); }
};

} // namespace

std::int64_t ChunkProcessor::PlannedWindow::firstSample() const {
    return start - std::max(warmupSamples, contextSamples);
}

WindowFrames ChunkProcessor::PlannedWindow::frames() const {
    // Frames of context aren't counted, though the model gets them.
    return {int((warmupSamples > 0 ? firstSample() : start) / frame), int(audioEnd / frame)};
}

ChunkProcessor::ChunkLayout ChunkProcessor::chunkLayout(bool melChunkContext, AsrModelVersion version) const {
    const std::int64_t context = melChunkContext ? melContextSamples : 0;
    const std::int64_t chunk =
        wholeFrames(std::max(ASRConstants::maxModelSamples - ASRConstants::melHopSize - context, frame));
    const std::int64_t overlap = std::min(chunk / 2, std::int64_t(overlapSeconds * ASRConstants::sampleRate));
    return {chunk, std::max(chunk - wholeFrames(overlap), frame), context,
            !melChunkContext && versionInfo(version).isV3Family ? noMelWarmupPrefixFrames * frame : 0};
}

ChunkProcessor::StartDecisions ChunkProcessor::regularChunkStarts(std::int64_t strideSamples) const {
    StartDecisions starts{{}};
    for (std::int64_t start = strideSamples; start < totalSamples; start += strideSamples)
        starts.push_back({start});
    return starts;
}

ChunkProcessor::Levels ChunkProcessor::levels() const {
    std::vector<float> sums, block(256 * frame);
    for (std::int64_t position = 0; position < totalSamples; position += std::ssize(block)) {
        const auto samples = std::span(block).first(
            std::size_t(std::min<std::int64_t>(std::ssize(block), totalSamples - position)));
        sampleSource->copySamples(samples, position);
        for (std::size_t i = 0; i < samples.size(); i += frame)
            sums.push_back(energyOf(samples.subspan(i, std::min<std::size_t>(frame, samples.size() - i))));
    }
    // A frame is silent if its level is below 1 % of the loudest frame's. The lower limit is the smallest
    // step of a 16-bit recording.
    constexpr float minSilence = 0x1p-15f, maxSilence = 0.0005f;
    const float loudest = sums.empty() ? 0 : std::sqrt(std::ranges::max(sums) / float(frame));
    return {std::move(sums), std::clamp(loudest * 0.01f, minSilence, maxSilence)};
}

float ChunkProcessor::boundaryEnergyScore(const std::vector<float>& sums, std::int64_t index) const {
    if (index < 1 || index > std::ssize(sums)) return 0;
    const auto after = sums.begin() + index;
    const std::int64_t end = std::min((index + 1) * frame, totalSamples);
    return (after[-1] + (after == sums.end() ? 0 : *after)) / float(end - (index - 1) * frame);
}

std::optional<std::int64_t> ChunkProcessor::latestPauseCut(std::int64_t previousStart,
                                                           std::int64_t chunkSamples,
                                                           const Levels& levels) const {
    // Only the last 5 s of a window are searched, so that windows don't get too short.
    constexpr std::int64_t searchedSamples = 5 * ASRConstants::sampleRate;
    const std::vector<float>& sums = levels.energySums;
    const std::int64_t limit = previousStart + chunkSamples, last = std::min(totalSamples, limit) - frame;
    const std::int64_t earliest = std::max(limit - searchedSamples, previousStart + frame);
    if (earliest >= last) return std::nullopt;
    float loudest = 0;
    std::vector<std::pair<std::int64_t, float>> candidates; // start and energy
    for (std::int64_t k = previousStart / frame + 1; k * frame <= last && k < std::ssize(sums); ++k) {
        const float energy = boundaryEnergyScore(sums, k);
        loudest = std::max(loudest, energy);
        if (k * frame >= earliest) candidates.emplace_back(k * frame, energy);
    }
    if (loudest <= 0) return std::nullopt;
    // In a pause, the level is below 18 % of the loudest one in the window.
    const float quiet = std::max(std::sqrt(loudest) * 0.18f, levels.silence);
    // Cut in the middle of the last pause. Consonants can be as quiet, but are shorter than five frames, or
    // 0.4 s.
    constexpr std::size_t minBoundaries = 5;
    for (std::size_t end = candidates.size(); end > 0; --end) {
        std::size_t first = end;
        while (first > 0 && candidates[first - 1].second <= quiet * quiet) --first;
        if (end - first >= minBoundaries) return candidates[(first + end - 1) / 2].first;
        if (first < end) end = first + 1;
    }
    return std::nullopt;
}

bool ChunkProcessor::shouldUseWarmupPrefix(std::int64_t at, const Levels& levels) const {
    constexpr std::size_t quietSamples = 3200, blockSamples = 320;
    if (totalSamples - at < std::int64_t(quietSamples)) return true;
    std::vector<float> samples(quietSamples);
    sampleSource->copySamples(samples, at);
    for (std::size_t i = 0; i < quietSamples; i += blockSamples)
        if (rmsOf(std::span(samples).subspan(i, blockSamples)) >= 6 * levels.silence) return true;
    return false;
}

ChunkProcessor::StartDecisions ChunkProcessor::silenceAlignedChunkStarts(const ChunkLayout& layout,
                                                                         const Levels& levels,
                                                                         bool canUseWarmupPrefix,
                                                                         bool preferLatePause) const {
    StartDecisions starts{{}};
    if (layout.strideSamples >= totalSamples) return starts;
    const std::vector<float>& sums = levels.energySums;
    const std::int64_t lastFrame = (totalSamples - 1) / frame;
    for (std::int64_t nominal = layout.strideSamples; nominal < totalSamples;
         nominal += layout.strideSamples) {
        const std::int64_t previous = starts.back().start;
        if (preferLatePause) {
            if (const auto cut = latestPauseCut(previous, layout.chunkSamples, levels)) {
                starts.push_back({*cut, false, true});
                nominal = *cut; // the following windows are planned from here
                continue;
            }
        }
        const std::int64_t maxStride = layout.chunkSamples - minOverlap, latestStart = previous + maxStride;
        const std::int64_t defaultStart =
            std::min(std::max(previous + frame, wholeFrames(nominal)), latestStart);
        const auto quietestWithin = [&](std::int64_t radius) {
            QuietMoment best;
            std::vector<float> energies;
            const std::int64_t middle = nominal / frame;
            for (std::int64_t k = std::max<std::int64_t>(middle - radius, 1);
                 k <= std::min(middle + radius, lastFrame); ++k) {
                if (k * frame <= previous || k * frame > latestStart) continue;
                energies.push_back(boundaryEnergyScore(sums, k));
                if (best.isFound && energies.back() >= best.energy) continue;
                best = {k * frame, energies.back(), 0, true};
            }
            if (best.isFound) {
                const auto median = energies.begin() + std::ssize(energies) / 2;
                std::ranges::nth_element(energies, median);
                best.median = *median;
            }
            return best;
        };

        // Look for a clear pause within 4 s (50 frames) of the usual start: at most 5 % of the median energy
        // there. If there is none, look for a quiet moment within half a second: at most 35 %.
        const QuietMoment pause = quietestWithin(50);
        if (!pause.isBelow(0.05f)) {
            const QuietMoment near = quietestWithin(6);
            starts.push_back({near.isBelow(0.35f) ? near.start : defaultStart});
            continue;
        }
        ChunkStartDecision decision{pause.start,
                                    canUseWarmupPrefix && shouldUseWarmupPrefix(pause.start, levels), true};
        // If this window starts early, the next one has to start early, too. If sound is loud at the latest
        // possible start of the next window and at the usual start of this one, nothing is gained, and the
        // usual start is kept.
        const auto isLoud = [&](std::int64_t sample) {
            return boundaryEnergyScore(sums, sample / frame) > 0.8f * pause.median;
        };
        if (decision.useWarmupPrefix && pause.median > 0 && pause.start < defaultStart &&
            pause.start + maxStride < totalSamples && isLoud(defaultStart) && isLoud(pause.start + maxStride))
            decision = {defaultStart};
        starts.push_back(decision);
    }
    return starts;
}

std::int64_t ChunkProcessor::speechEndSamples(const Levels& levels) const {
    std::vector<float> block(frame);
    for (std::int64_t end = totalSamples; end > 0; end -= frame) {
        const std::int64_t start = std::max<std::int64_t>(end - frame, 0);
        const auto samples = std::span(block).first(std::size_t(end - start));
        sampleSource->copySamples(samples, start);
        if (rmsOf(samples) >= levels.silence) return end;
    }
    return totalSamples;
}

std::int64_t ChunkProcessor::warmupSamples(const StartDecisions& starts, std::size_t index,
                                           const ChunkLayout& layout) {
    const ChunkStartDecision& decision = starts[index];
    if (index == 0 || !decision.useWarmupPrefix) return 0;
    const std::int64_t warmup = std::min(decision.start, layout.warmupPrefixSamples);
    if (index + 1 == starts.size()) return warmup;
    return std::min(warmup, layout.chunkSamples - (starts[index + 1].start - decision.start));
}

ChunkProcessor::PlannedWindow ChunkProcessor::makeWindow(int index, std::int64_t start, std::int64_t warmup,
                                                         std::int64_t chunkSamples,
                                                         std::optional<std::int64_t> speechEnd) const {
    const auto endAfter = [&](std::int64_t before) { return start + std::max(chunkSamples - before, frame); };
    // If the last words don't fill the window, it is filled with the sound before them.
    if (speechEnd && start > 0 && *speechEnd > start && endAfter(warmup) >= totalSamples)
        warmup =
            std::max(warmup, std::min(wholeFrames(chunkSamples - (*speechEnd - start)), wholeFrames(start)));
    const std::int64_t end = endAfter(warmup);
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
    return plan(version, melChunkContext, hasShortEncoders, levels());
}

std::vector<ChunkProcessor::PlannedWindow> ChunkProcessor::plan(AsrModelVersion version, bool melChunkContext,
                                                                bool hasShortEncoders,
                                                                const Levels& levels) const {
    const ChunkLayout layout = chunkLayout(melChunkContext, version);
    const bool isV3Family = versionInfo(version).isV3Family;
    const StartDecisions starts =
        isV3Family && !melChunkContext
            ? silenceAlignedChunkStarts(layout, levels, layout.warmupPrefixSamples > 0, hasShortEncoders)
            : regularChunkStarts(layout.strideSamples);
    std::optional<std::int64_t> speechEnd;
    if (isV3Family || version == AsrModelVersion::tdtJa) speechEnd = speechEndSamples(levels);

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
        // If the next window starts in a pause, this one ends there. It may then fit an encoder for shorter
        // sound.
        if (hasShortEncoders && !window.isLastChunk && i + 1 < starts.size() && starts[i + 1].pauseCut)
            window.audioEnd = std::min(window.audioEnd, starts[i + 1].start);
        if (window.start >= window.audioEnd) break;
        if (i > 0 && window.warmupSamples == 0) window.contextSamples = layout.melContextSamples;
        windows.push_back(window);
    }
    return windows;
}

} // namespace vantor
