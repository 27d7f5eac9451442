#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteSpeakers.h"

#include <algorithm>
#include <optional>

namespace vantor::NemotronTranscribeLiteSpeakers {

namespace config = NemotronTranscribeLiteConfig;

std::vector<float> downsample(std::span<const float> probabilities, std::int64_t frames,
                              std::int64_t speakers, std::int64_t factor) {
    std::vector<float> means;
    for (std::int64_t start = 0; start < frames; start += factor) {
        const std::int64_t end = std::min(frames, start + factor);
        for (std::int64_t speaker = 0; speaker < speakers; ++speaker) {
            float sum = 0;
            for (std::int64_t frame = start; frame < end; ++frame)
                sum += probabilities[std::size_t(frame * speakers + speaker)];
            means.push_back(sum / float(end - start));
        }
    }
    return means;
}

std::vector<float> align(std::vector<float> activity, std::int64_t speakers, std::int64_t frames) {
    const auto width = std::size_t(speakers), wanted = std::size_t(frames) * width;
    if (activity.empty()) activity.resize(std::min(width, wanted));
    activity.reserve(wanted);
    while (activity.size() < wanted) activity.push_back(activity[activity.size() - width]);
    activity.resize(wanted);
    return activity;
}

std::vector<float> dropShortSpeakers(std::vector<float> activity, std::int64_t speakers, float threshold,
                                     std::int64_t minFrames) {
    const auto width = std::size_t(speakers);
    for (std::size_t speaker = 0; speaker < width; ++speaker) {
        std::int64_t active = 0;
        for (std::size_t i = speaker; i < activity.size(); i += width) active += activity[i] > threshold;
        if (active >= minFrames) continue;
        for (std::size_t i = speaker; i < activity.size(); i += width) activity[i] = 0;
    }
    return activity;
}

std::vector<int> speakers(std::span<const NemotronTranscribeLiteWord> words,
                          std::span<const float> probabilities, std::int64_t diarizerFrames,
                          std::int64_t encoderFrames, std::int64_t speakers) {
    const std::vector<float> activity = dropShortSpeakers(
        align(downsample(probabilities, diarizerFrames, speakers, config::stack), speakers, encoderFrames),
        speakers, config::speakerActivityThreshold, config::minSpeakerFrames);
    const auto mostActiveSpeaker = [&](std::int64_t frame) -> std::optional<int> {
        if (frame < 0 || frame >= encoderFrames) return std::nullopt;
        const auto values = std::span(activity).subspan(std::size_t(frame * speakers), std::size_t(speakers));
        const auto best = std::ranges::max_element(values);
        if (!(*best > config::speakerActivityThreshold)) return std::nullopt;
        return int(best - values.begin());
    };
    std::vector<int> result;
    int speaker = 0;
    for (const NemotronTranscribeLiteWord& word : words) {
        const auto frame =
            std::min(encoderFrames - 1, std::int64_t(word.start / config::encoderFrameSeconds));
        // Look for speech at the word's start, then further and further away from it.
        for (std::int64_t distance = 0; distance <= config::speakerSearchFrames; ++distance) {
            auto found = mostActiveSpeaker(frame - distance);
            if (!found) found = mostActiveSpeaker(frame + distance);
            if (!found) continue;
            speaker = *found;
            break;
        }
        result.push_back(speaker);
    }
    return result;
}

} // namespace vantor::NemotronTranscribeLiteSpeakers
