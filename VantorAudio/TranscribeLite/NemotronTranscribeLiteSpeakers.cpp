#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteSpeakers.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace vantor::NemotronTranscribeLiteSpeakers {

namespace config = NemotronTranscribeLiteConfig;

std::vector<float> downsample(std::span<const float> probabilities, std::int64_t frames,
                              std::int64_t speakerCount, std::int64_t factor) {
    std::vector<float> means;
    for (std::int64_t start = 0; start < frames; start += factor) {
        const std::int64_t end = std::min(frames, start + factor);
        for (std::int64_t speaker = 0; speaker < speakerCount; ++speaker) {
            float sum = 0;
            for (std::int64_t frame = start; frame < end; ++frame)
                sum += probabilities[std::size_t(frame * speakerCount + speaker)];
            means.push_back(sum / float(end - start));
        }
    }
    return means;
}

std::vector<float> align(std::vector<float> activity, std::int64_t speakerCount, std::int64_t frames) {
    const auto width = std::size_t(speakerCount), wantedSize = std::size_t(frames) * width;
    if (activity.empty()) activity.resize(std::min(width, wantedSize)); // one frame of silence
    activity.reserve(wantedSize);
    // If there are too few frames, repeat the last one.
    while (activity.size() < wantedSize) activity.push_back(activity[activity.size() - width]);
    activity.resize(wantedSize);
    return activity;
}

std::vector<float> dropShortSpeakers(std::vector<float> activity, std::int64_t speakerCount, float threshold,
                                     std::int64_t minFrames) {
    const auto width = std::size_t(speakerCount);
    for (std::size_t speaker = 0; speaker < width; ++speaker) {
        std::int64_t activeFrames = 0;
        for (std::size_t i = speaker; i < activity.size(); i += width)
            if (activity[i] > threshold) ++activeFrames;
        if (activeFrames >= minFrames) continue;
        for (std::size_t i = speaker; i < activity.size(); i += width) activity[i] = 0;
    }
    return activity;
}

std::vector<int> speakers(std::span<const NemotronTranscribeLiteWord> words,
                          std::span<const float> probabilities, std::int64_t diarizerFrames,
                          std::int64_t encoderFrames, std::int64_t speakerCount) {
    // An encoder frame is as long as eight mel frames (`stack`). The diarizer's frames are as short as these.
    std::vector<float> activity = downsample(probabilities, diarizerFrames, speakerCount, config::stack);
    activity = align(std::move(activity), speakerCount, encoderFrames);
    activity = dropShortSpeakers(std::move(activity), speakerCount, config::speakerActivityThreshold,
                                 config::minSpeakerFrames);
    const auto mostActiveSpeaker = [&](std::int64_t frame) -> std::optional<int> {
        if (frame < 0 || frame >= encoderFrames) return std::nullopt;
        const auto values =
            std::span(activity).subspan(std::size_t(frame * speakerCount), std::size_t(speakerCount));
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
