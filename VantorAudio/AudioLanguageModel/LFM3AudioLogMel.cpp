#include "VantorAudio/AudioLanguageModel/LFM3AudioLogMel.h"

#include <algorithm>
#include <numbers>

namespace vantor {

void LFM3AudioMelBuffer::append(const LFM3AudioMelBuffer& other) {
    if (other.frames == 0) return;
    std::vector<float> joined;
    joined.reserve(data.size() + other.data.size());
    for (std::int64_t i = 0; i < bands; ++i)
        for (const auto& row : {band(i), other.band(i)}) joined.insert(joined.end(), row.begin(), row.end());
    data = std::move(joined);
    frames += other.frames;
}

LFM3AudioMelBuffer LFM3AudioMelBuffer::columns(std::int64_t first, std::int64_t end) const {
    LFM3AudioMelBuffer cut;
    cut.frames = end - first;
    cut.data.reserve(std::size_t(bands * cut.frames));
    for (std::int64_t i = 0; i < bands; ++i) {
        const auto row = band(i);
        cut.data.insert(cut.data.end(), row.begin() + first, row.begin() + end);
    }
    return cut;
}

std::int64_t LFM3AudioLogMel::paddedLength(std::int64_t samples) {
    const std::int64_t hops = std::max<std::int64_t>(samples - window + hop - 1, 0) / hop;
    return window + hops * hop;
}

LFM3AudioMelBuffer LFM3AudioLogMel::operator()(std::span<const float> samples) {
    std::vector<float> padded(samples.begin(), samples.end());
    padded.resize(std::size_t(paddedLength(std::ssize(samples))));
    return frames(padded);
}

LFM3AudioMelBuffer LFM3AudioLogMel::frames(std::span<const float> samples) {
    if (std::ssize(samples) < window) return {};
    const platform::Matrix<float> mel = spectrogram_.compute(samples);
    LFM3AudioMelBuffer result{{mel.values().begin(), mel.values().end()}, std::int64_t(mel.columns())};
    // These are natural logarithms. The encoder was trained with log10(energy) / 4 + 1.
    constexpr float scale = 0.25f / std::numbers::ln10_v<float>;
    for (float& value : result.data) value = value * scale + 1;
    return result;
}

LFM3AudioMelBuffer LFM3AudioMelStream::push(std::span<const float> samples, bool isFinal) {
    if (isFinished_) return {};
    isFinished_ = isFinal;
    pending_.insert(pending_.end(), samples.begin(), samples.end());
    totalSamples_ += std::ssize(samples);
    if (isFinal) {
        // Completes the last frame with silence. Adds none if the samples already end with a whole frame.
        const std::int64_t firstPending = emittedFrames_ * LFM3AudioLogMel::hop;
        pending_.resize(std::size_t(LFM3AudioLogMel::paddedLength(totalSamples_) - firstPending));
    }
    LFM3AudioMelBuffer mel = mel_->frames(pending_);
    emittedFrames_ += mel.frames;
    pending_.erase(pending_.begin(), pending_.begin() + mel.frames * LFM3AudioLogMel::hop);
    return mel;
}

} // namespace vantor
