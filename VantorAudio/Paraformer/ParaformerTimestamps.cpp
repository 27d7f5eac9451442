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

// Tokens are located in steps of 20 ms. Loudness is measured every 10 ms.
constexpr double stepSeconds = 0.02, energySeconds = 0.01;
constexpr std::size_t stepsPerFrame = 3, energyFrame = 160; ///< steps in a frame of 60 ms, samples in 10 ms

/// Returns the value that the given fraction of all values doesn't exceed.
float percentile(std::vector<float> values, float fraction) {
    if (values.empty()) return 0;
    const auto place = values.begin() + std::ptrdiff_t(fraction * float(values.size() - 1));
    std::ranges::nth_element(values, place);
    return *place;
}

/// Returns the loudness of each 10 ms, averaged with its neighbours.
std::vector<float> smoothedEnergy(std::span<const float> audio) {
    std::vector<float> energy;
    if (audio.size() <= energyFrame) return energy;
    for (std::size_t start = 0; start + energyFrame <= audio.size(); start += energyFrame) {
        std::array<float, energyFrame> frame;
        std::copy_n(audio.begin() + std::ptrdiff_t(start), energyFrame, frame.begin());
        platform::replaceInvalidSamples(frame);
        energy.push_back(std::sqrt(platform::dotProduct(frame, frame) / energyFrame));
    }
    if (energy.size() <= 3) return energy;
    std::vector<float> smoothed;
    for (std::size_t i = 0; i < energy.size(); ++i) {
        const std::size_t first = i == 0 ? 0 : i - 1, last = std::min(i + 1, energy.size() - 1);
        float sum = 0;
        for (std::size_t k = first; k <= last; ++k) sum += energy[k];
        smoothed.push_back(sum / float(last - first + 1));
    }
    return smoothed;
}

/// Finds stretches of sound that isn't quiet: at least 2.5 times as loud as the quietest tenth of the
/// recording.
class ActivityDetector {
public:
    explicit ActivityDetector(std::span<const float> audio)
        : energy_(smoothedEnergy(audio)), threshold_(std::max(2.5f * percentile(energy_, 0.1f), 1e-4f)) {}

    struct Run {
        std::int64_t first, last; ///< in units of 10 ms
    };
    /// Returns the stretch between `from` and `to` whose middle is nearest to `time`. Stretches of less than
    /// 30 ms don't count.
    std::optional<Run> nearest(double from, double to, double time) const {
        const std::int64_t count = std::ssize(energy_), first = frameOf(from);
        std::optional<Run> best;
        if (to <= from || first >= count) return best;
        const std::int64_t last = std::min(std::max(frameOf(to), first), count - 1);
        // Twice the distance from the middle of the stretch to `time`, which is a whole number.
        const auto distance = [&](const Run& run) {
            return std::abs(run.first + run.last - 2 * frameOf(time));
        };
        for (std::int64_t start = first; start <= last; ++start) {
            std::int64_t end = start;
            while (end <= last && energy_[std::size_t(end)] > threshold_) ++end;
            const Run run{start, end - 1};
            if (end - start >= 3 && (!best || distance(run) < distance(*best))) best = run;
            start = end;
        }
        return best;
    }

private:
    static std::int64_t frameOf(double seconds) { return std::int64_t(seconds / energySeconds); }

    std::vector<float> energy_;
    float threshold_;
};

/// Returns when each token was complete, and one more time for the end of the last one. If the weights yield
/// another number of tokens, they are scaled to fit.
std::vector<double> fireTimes(std::size_t tokens, std::span<const float> alphas) {
    std::vector<float> weights;
    for (const float alpha : alphas) weights.insert(weights.end(), stepsPerFrame, alpha);
    weights.push_back(ParaformerConfig::cifTailThreshold);
    constexpr float threshold = 0.9999f; ///< slightly less than 1, as sums of fractions are inexact
    std::vector<int> steps = ParaformerTimestamps::cifWoHiddenFireIndices(weights, threshold);
    if (steps.size() != tokens + 1) {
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

/// Returns a duration for the last token, which no later token limits: twice the usual time between tokens.
float typicalDuration(std::span<const double> times) {
    std::vector<float> gaps;
    for (std::size_t i = 1; i < times.size(); ++i) gaps.push_back(float(times[i] - times[i - 1]));
    return gaps.empty() ? 0.6f : 2 * percentile(gaps, 0.5f);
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
            if (++i >= tokens.size()) continue;
            std::string next = tokens[i].text;
            dropWordStart(next);
            word.text += next;
            word.endTime = tokens[i].endTime;
        }
        dropWordStart(word.text);
        if (!word.text.empty()) words.push_back(std::move(word));
    }
    return words;
}

} // namespace

std::vector<int> ParaformerTimestamps::cifWoHiddenFireIndices(std::span<const float> alphas,
                                                              float threshold) {
    std::vector<int> indices;
    float sum = 0;
    for (std::size_t i = 0; i < alphas.size(); ++i) {
        sum += alphas[i];
        if (sum < threshold) continue;
        indices.push_back(int(i));
        sum -= 1;
    }
    return indices;
}

std::vector<TimestampedSegment>
ParaformerTimestamps::decodeWithTimestamps(std::span<const std::string> pieces, std::span<const float> alphas,
                                           std::span<const float> audio) {
    if (pieces.empty()) return {};
    const std::vector<double> times = fireTimes(pieces.size(), alphas);
    if (times.size() < 2) return {};
    const std::size_t count = std::min(times.size() - 1, pieces.size());
    const ActivityDetector activity(audio);
    const double typical = typicalDuration(std::span(times).first(count)),
                 length = double(audio.size()) / ParaformerConfig::sampleRate;

    std::vector<TimestampedSegment> tokens;
    double previousEnd = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const double time = times[i];
        const double duration =
            i + 1 < count ? times[i + 1] - time : std::min(std::max(typical, 0.4), length - time);
        // A token may last half as long again as expected, plus 0.15 s.
        const double searchEnd = std::min(time + 1.5 * duration + 0.15, length);
        TimestampedSegment token{previousEnd, std::min(previousEnd + std::max(duration, 0.1), length),
                                 pieces[i]};
        if (const auto run = activity.nearest(previousEnd, searchEnd, time)) {
            token.startTime = double(run->first) * energySeconds;
            token.endTime = double(run->last) * energySeconds;
        }
        previousEnd = token.endTime;
        tokens.push_back(std::move(token));
    }
    return joinedWords(tokens);
}

} // namespace vantor
