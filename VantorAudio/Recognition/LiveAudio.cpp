#include "VantorAudio/Recognition/LiveAudio.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"

#include <algorithm>

namespace vantor {

void LiveAudio::append(const platform::AVAudioPCMBuffer& buffer) {
    if (buffer.frameLength() == 0) return;
    const std::vector<float> mono = buffer.mean();
    std::lock_guard lock(mutex_);
    converter_.convert(mono, buffer.format().sampleRate, samples_);
}

void LiveAudio::appendSilence(std::int64_t count) {
    std::lock_guard lock(mutex_);
    converter_.finish(samples_);
    samples_.resize(samples_.size() + std::size_t(count));
}

std::int64_t LiveAudio::flush() {
    std::lock_guard lock(mutex_);
    converter_.finish(samples_);
    return begin_ + bufferedCount();
}

std::int64_t LiveAudio::begin() const {
    std::lock_guard lock(mutex_);
    return begin_;
}

std::int64_t LiveAudio::end() const {
    std::lock_guard lock(mutex_);
    return begin_ + bufferedCount();
}

std::vector<float> LiveAudio::samples(std::int64_t from, std::int64_t until) const {
    std::lock_guard lock(mutex_);
    const auto iteratorAt = [&](std::int64_t position) {
        const auto offset = std::clamp<std::int64_t>(position - begin_, 0, bufferedCount());
        return samples_.begin() + std::ptrdiff_t(released_) + offset;
    };
    return {iteratorAt(from), iteratorAt(std::max(from, until))};
}

void LiveAudio::release(std::int64_t until) {
    std::lock_guard lock(mutex_);
    const auto count = std::clamp<std::int64_t>(until - begin_, 0, bufferedCount());
    begin_ += count;
    released_ += std::size_t(count);
    // Released samples are only erased once they are half of the buffer. Moving the others to the front each
    // time would take far too long if much sound is waiting.
    if (released_ * 2 < samples_.size()) return;
    samples_.erase(samples_.begin(), samples_.begin() + std::ptrdiff_t(released_));
    released_ = 0;
}

void LiveAudio::clear() {
    std::lock_guard lock(mutex_);
    converter_.reset();
    samples_ = {};
    released_ = 0;
    begin_ = 0;
}

} // namespace vantor
