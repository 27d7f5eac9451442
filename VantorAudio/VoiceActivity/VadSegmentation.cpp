#include "VantorAudio/VoiceActivity/VadSegmentation.h"

#include "VantorAudio/VoiceActivity/VadManager.h"

#include <algorithm>
#include <limits>

namespace vantor {

namespace {

/// A stretch of speech, in samples.
struct Range {
    std::int64_t start, end;
};

/// A pause within speech: where it began and how long it was, in samples, and the lowest probability of
/// speech in it.
struct Pause {
    std::int64_t start, duration;
    float minProbability;
};

/// Returns the pause at which to split speech that is too long, or nothing if there is none. This is the
/// longest clear pause. If no pause is clear, the configuration chooses between the longest and the last one.
std::optional<Pause> bestSplit(const std::vector<Pause>& pauses, const VadSegmentationConfig& config) {
    if (pauses.empty()) return std::nullopt;
    std::vector<Pause> clear;
    std::copy_if(pauses.begin(), pauses.end(), std::back_inserter(clear),
                 [&](const Pause& pause) { return pause.minProbability <= config.silenceThresholdForSplit; });
    const bool prefersLongest = config.useMaxPossibleSilenceAtMaxSpeech;
    if (clear.empty() && !prefersLongest) return pauses.back();
    const std::vector<Pause>& candidates = clear.empty() ? pauses : clear;
    return *std::max_element(candidates.begin(), candidates.end(),
                             [](const Pause& a, const Pause& b) { return a.duration < b.duration; });
}

/// Extends each range by the padding on both sides. If the gap between two ranges is too short for that, each
/// gets half of it.
void pad(std::vector<Range>& ranges, std::int64_t padding, std::int64_t length) {
    if (ranges.empty()) return;
    ranges.front().start = std::max<std::int64_t>(0, ranges.front().start - padding);
    for (std::size_t i = 0; i + 1 < ranges.size(); ++i) {
        Range &range = ranges[i], &next = ranges[i + 1];
        const std::int64_t gap = next.start - range.end;
        const std::int64_t share = gap < 2 * padding ? gap / 2 : padding;
        range.end = std::min(range.end + share, length);
        next.start = std::max<std::int64_t>(0, next.start - share);
    }
    ranges.back().end = std::min(ranges.back().end + padding, length);
}

} // namespace

// If the configuration sets the silence threshold (`negativeThreshold`), the speech threshold is derived from
// it. Otherwise, the silence threshold is derived from the speech threshold.
float VadSegmentationConfig::effectiveNegativeThreshold(float speechThreshold) const {
    return negativeThreshold.value_or(std::max(speechThreshold - negativeThresholdOffset, 0.01f));
}

float VadSegmentationConfig::effectiveSpeechThreshold(float detectorThreshold) const {
    return negativeThreshold ? std::min(*negativeThreshold + negativeThresholdOffset, 1.0f)
                             : detectorThreshold;
}

void VadSegmentationConfig::validate() const {
    const auto isFraction = [](float value) { return value >= 0 && value <= 1; };
    // 1e9 seconds are about 30 years, and can be converted to a number of samples without an overflow.
    const auto isDuration = [](double value) { return value >= 0 && value <= 1e9; };
    if (!isFraction(silenceThresholdForSplit) || !isFraction(negativeThreshold.value_or(0)) ||
        !(negativeThresholdOffset >= 0) || !(maxSpeechDuration > 0) || !isDuration(minSpeechDuration) ||
        !isDuration(minSilenceDuration) || !isDuration(speechPadding) || !isDuration(minSilenceAtMaxSpeech))
        throw VadError(VadError::Case::invalidConfiguration);
}

std::vector<VadSegment> VadSegmentation::segments(std::span<const float> probabilities,
                                                  std::int64_t totalSamples, float speechThreshold,
                                                  const VadSegmentationConfig& config) {
    config.validate();
    if (probabilities.empty() || totalSamples <= 0) return {};
    const auto samples = [](double seconds) { return std::int64_t(seconds * VadManager::sampleRate); };
    const std::int64_t minSpeech = samples(config.minSpeechDuration), padding = samples(config.speechPadding);
    const std::int64_t minSilence = samples(config.minSilenceDuration);
    const std::int64_t minSilenceForSplit = samples(config.minSilenceAtMaxSpeech);
    // From the configured maximum, subtract what may be added later: the padding on both sides, and one
    // chunk, because the length is checked only once per chunk. Above 1e9 seconds, speech is never too long.
    const std::int64_t maxSpeech = config.maxSpeechDuration > 1e9
                                       ? std::numeric_limits<std::int64_t>::max()
                                       : std::max<std::int64_t>(0, samples(config.maxSpeechDuration) -
                                                                       VadManager::chunkSize - 2 * padding);
    const float silenceThreshold = config.effectiveNegativeThreshold(speechThreshold);

    std::vector<Range> ranges;
    const auto add = [&](std::int64_t start, std::int64_t end) {
        if (start < end && end - start >= minSpeech) ranges.push_back({start, std::min(end, totalSamples)});
    };
    std::int64_t speechStart = -1; // -1 if nobody is speaking
    std::optional<Pause> silence;  // the current pause
    std::vector<Pause> pauses;     // earlier pauses in the same stretch of speech
    const auto endStretch = [&] {
        speechStart = -1;
        silence.reset();
        pauses.clear();
    };
    for (std::size_t window = 0; window < probabilities.size(); ++window) {
        const std::int64_t now = VadManager::chunkSize * std::int64_t(window);
        const float probability = probabilities[window];
        // The speech continues after a pause.
        if (probability >= speechThreshold && silence) {
            silence->duration = now - silence->start;
            if (silence->duration > minSilenceForSplit) pauses.push_back(*silence);
            silence.reset();
        }
        if (speechStart < 0) {
            if (probability >= speechThreshold) speechStart = now;
            continue;
        }
        // The speech is too long. Split it at a pause if there was one, otherwise here.
        if (now - speechStart > maxSpeech) {
            const auto split = bestSplit(pauses, config);
            add(speechStart, split ? split->start : now);
            const bool hasSpeechAfterPause = split && split->start + split->duration < now;
            endStretch();
            if (!hasSpeechAfterPause) continue;
            speechStart = split->start + split->duration;
        }
        const bool isSilent = probability < silenceThreshold;
        if (!isSilent) continue;
        if (!silence) silence = Pause{now, 0, probability};
        silence->minProbability = std::min(silence->minProbability, probability);
        if (now - silence->start < minSilence) continue;
        add(speechStart, silence->start); // the silence is so long that the speech has ended
        endStretch();
    }
    if (speechStart >= 0) add(speechStart, totalSamples);

    pad(ranges, padding, totalSamples);
    std::vector<VadSegment> segments;
    for (const Range& range : ranges) {
        const std::int64_t from = std::clamp<std::int64_t>(range.start, 0, totalSamples);
        const std::int64_t to = std::clamp(range.end, from, totalSamples);
        if (from < to)
            segments.push_back({double(from) / VadManager::sampleRate, double(to) / VadManager::sampleRate});
    }
    return segments;
}

} // namespace vantor
