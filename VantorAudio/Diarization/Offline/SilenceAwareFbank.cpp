#include "VantorAudio/Diarization/Offline/SilenceAwareFbank.h"

#include <algorithm>

namespace vantor::SilenceAwareFbank {

std::vector<bool> silentFrames(std::span<const float> audio, int frameCount) {
    constexpr std::size_t hop = 160, length = 400; // 10 ms and 25 ms, in samples
    std::vector<bool> silent;
    for (int frame = 0; frame < frameCount; ++frame) {
        const std::size_t start = std::min(audio.size(), hop * std::size_t(frame));
        const auto covered = audio.subspan(start, std::min(length, audio.size() - start));
        silent.push_back(
            std::all_of(covered.begin(), covered.end(), [](float sample) { return sample == 0; }));
    }
    return silent;
}

void recenterOnSignal(const platform::MLMultiArray& features, const platform::MLMultiArray& audio) {
    constexpr auto float32 = platform::MLMultiArrayDataType::float32;
    if (features.dataType() != float32 || audio.dataType() != float32 || features.shape().size() != 4) return;
    const auto bins = features.shape()[2], frames = features.shape()[3];
    const auto binStride = features.strides()[2], frameStride = features.strides()[3];

    const std::vector<bool> silent =
        silentFrames({audio.data<float>(), std::size_t(audio.count())}, int(frames));
    const auto voiced = std::count(silent.begin(), silent.end(), false);
    if (voiced == 0 || voiced == frames) return; // no silence distorts the mean, or there is no sound
    for (std::int64_t bin = 0; bin < bins; ++bin) {
        float* const values = features.data<float>() + bin * binStride;
        float sum = 0;
        for (std::int64_t frame = 0; frame < frames; ++frame)
            if (!silent[std::size_t(frame)]) sum += values[frame * frameStride];
        const float mean = sum / float(voiced);
        for (std::int64_t frame = 0; frame < frames; ++frame) values[frame * frameStride] -= mean;
    }
}

} // namespace vantor::SilenceAwareFbank
