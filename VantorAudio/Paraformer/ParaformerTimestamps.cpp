#include "VantorAudio/Paraformer/ParaformerTimestamps.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Paraformer/ParaformerModels.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>

namespace vantor {

namespace {

// Tokens are located in steps of 20 ms. The networks' frames last 60 ms.
constexpr double stepSeconds = 0.02;
constexpr std::size_t stepsPerFrame = 3;
// Loudness is measured every 10 ms.
constexpr double loudnessStepSeconds = 0.01;
constexpr std::size_t loudnessStepSamples = 160;

/// Returns the value that the given fraction of all values doesn't exceed.
float percentile(std::vector<float> values, float fraction) {
    if (values.empty()) return 0;
    const auto place = values.begin() + std::ptrdiff_t(fraction * float(values.size() - 1));
    std::ranges::nth_element(values, place);
    return *place;
}

/// Returns the loudness of each 10 ms, averaged with its neighbours if there are more than three values.
std::vector<float> smoothedLoudness(std::span<const float> audio) {
    std::vector<float> loudness;
    for (std::size_t start = 0; start + loudnessStepSamples <= audio.size(); start += loudnessStepSamples) {
        std::array<float, loudnessStepSamples> samples;
        std::copy_n(audio.begin() + std::ptrdiff_t(start), loudnessStepSamples, samples.begin());
        platform::replaceInvalidSamples(samples);
        loudness.push_back(std::sqrt(platform::dotProduct(samples, samples) / loudnessStepSamples));
    }
    if (loudness.size() <= 3) return loudness;
    std::vector<float> smoothed;
    for (std::size_t i = 0; i < loudness.size(); ++i) {
        const std::size_t first = i == 0 ? 0 : i - 1, last = std::min(i + 1, loudness.size() - 1);
        float sum = 0;
        for (std::size_t k = first; k <= last; ++k) sum += loudness[k];
        smoothed.push_back(sum / float(last - first + 1));
    }
    return smoothed;
}

/// Finds stretches of sound that isn't quiet: at least 2.5 times as loud as the quietest tenth of the
/// recording.
class ActivityDetector {
public:
    explicit ActivityDetector(std::span<const float> audio)
        : loudness_(smoothedLoudness(audio)),
          threshold_(std::max(2.5f * percentile(loudness_, 0.1f), 1e-4f)) {}

    struct Stretch {
        std::int64_t first, last; ///< in units of 10 ms
    };
    /// Returns the loud stretch between `from` and `to` whose middle is nearest to `time`. Stretches of less
    /// than 30 ms don't count.
    std::optional<Stretch> nearest(double from, double to, double time) const {
        const std::int64_t count = std::ssize(loudness_), first = indexAt(from);
        std::optional<Stretch> best;
        if (to <= from || first >= count) return best;
        const std::int64_t last = std::min(std::max(indexAt(to), first), count - 1);
        // The distance is doubled, because the middle may lie between two indices.
        const auto doubledDistance = [&](const Stretch& stretch) {
            return std::abs(stretch.first + stretch.last - 2 * indexAt(time));
        };
        for (std::int64_t start = first; start <= last; ++start) {
            std::int64_t end = start;
            while (end <= last && loudness_[std::size_t(end)] > threshold_) ++end;
            const Stretch stretch{start, end - 1};
            if (end - start >= 3 && (!best || doubledDistance(stretch) < doubledDistance(*best)))
                best = stretch;
            start = end;
        }
        return best;
    }

private:
    static std::int64_t indexAt(double seconds) { return std::int64_t(seconds / loudnessStepSeconds); }

    std::vector<float> loudness_;
    float threshold_;
};

/// Returns a time for each token: when it is complete ("fires"), because the weights of its frames (`alphas`)
/// add up to 1. The list ends with an additional entry for a time after the last token.
std::vector<double> tokenTimes(std::size_t tokens, std::span<const float> alphas) {
    std::vector<float> weights;
    for (const float alpha : alphas) weights.insert(weights.end(), stepsPerFrame, alpha);
    weights.push_back(ParaformerConfig::cifTailThreshold); // a weight, despite its name
    constexpr float threshold = 0.9999f; ///< slightly less than 1, as sums of fractions are inexact
    std::vector<int> steps = ParaformerTimestamps::cifWoHiddenFireIndices(weights, threshold);
    if (steps.size() != tokens + 1) {
        // Scale the weights so that the list gets the right length. This is the normal case: each of the
        // three steps of a frame has the frame's whole weight, so the sum is about three times too large.
        float sum = 0; // the order of summation matters: the last bits decide where a token ends
        for (const float weight : weights) sum += weight;
        const float factor = float(tokens + 1) / std::max(sum, 1e-6f);
        for (float& weight : weights) weight *= factor;
        steps = ParaformerTimestamps::cifWoHiddenFireIndices(weights, threshold);
    }
    std::vector<double> times;
    for (const int step : steps) times.push_back(step * stepSeconds);
    return times;
}

/// Other tokens last until the next one. For the last token, returns twice the usual time between tokens, but
/// at least 0.4 s. A single token gets 0.6 s.
double lastTokenDuration(std::span<const double> times) {
    std::vector<float> gaps;
    for (std::size_t i = 1; i < times.size(); ++i) gaps.push_back(float(times[i] - times[i - 1]));
    const double duration = gaps.empty() ? 0.6f : 2 * percentile(gaps, 0.5f);
    return std::max(duration, 0.4);
}

/// Joins pieces into words: "trans@@" and "late" become "translate".
std::vector<TimestampedSegment> joinedWords(const std::vector<TimestampedSegment>& tokens) {
    constexpr std::string_view wordStart = "▁", continuationMark = "@@";
    const auto dropWordStart = [&](std::string& text) {
        if (text.starts_with(wordStart)) text.erase(0, wordStart.size());
    };
    std::vector<TimestampedSegment> words;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        TimestampedSegment word = tokens[i];
        while (word.text.ends_with(continuationMark)) {
            word.text.resize(word.text.size() - continuationMark.size());
            if (i + 1 < tokens.size()) {
                std::string next = tokens[++i].text;
                dropWordStart(next);
                word.text += next;
                word.endTime = tokens[i].endTime;
            }
        }
        dropWordStart(word.text);
        if (!word.text.empty()) words.push_back(std::move(word));
    }
    return words;
}

} // namespace

/// Returns the frames that complete a token ("fire"), but no vectors for the tokens ("WoHidden": without
/// hidden states).
std::vector<int> ParaformerTimestamps::cifWoHiddenFireIndices(std::span<const float> alphas,
                                                              float threshold) {
    std::vector<int> indices;
    float sum = 0;
    for (std::size_t i = 0; i < alphas.size(); ++i) {
        sum += alphas[i];
        if (sum < threshold) continue;
        indices.push_back(int(i));
        sum -= 1; // the weight of a token, even if the threshold is slightly lower
    }
    return indices;
}

std::vector<TimestampedSegment>
ParaformerTimestamps::decodeWithTimestamps(std::span<const std::string> pieces, std::span<const float> alphas,
                                           std::span<const float> audio) {
    if (pieces.empty()) return {};
    const std::vector<double> times = tokenTimes(pieces.size(), alphas);
    if (times.size() < 2) return {};
    const std::size_t count = std::min(times.size() - 1, pieces.size());
    const ActivityDetector activity(audio);
    const double lastDuration = lastTokenDuration(std::span(times).first(count));
    const double length = double(audio.size()) / ParaformerConfig::sampleRate;

    std::vector<TimestampedSegment> tokens;
    double previousEnd = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const double time = times[i];
        const double duration = i + 1 < count ? times[i + 1] - time : std::min(lastDuration, length - time);
        TimestampedSegment token{.text = pieces[i]};
        // The sound of a token may last half as long again as expected, plus 0.15 s.
        const double searchEnd = std::min(time + 1.5 * duration + 0.15, length);
        if (const auto loud = activity.nearest(previousEnd, searchEnd, time)) {
            token.startTime = double(loud->first) * loudnessStepSeconds;
            token.endTime = double(loud->last) * loudnessStepSeconds;
        } else { // without a gap after the previous token
            constexpr double minDuration = 0.1;
            token.startTime = previousEnd;
            token.endTime = std::min(previousEnd + std::max(duration, minDuration), length);
        }
        previousEnd = token.endTime;
        tokens.push_back(std::move(token));
    }
    return joinedWords(tokens);
}

} // namespace vantor
