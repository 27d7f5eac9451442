#include "Platform/Audio/SoundTrack.h"

#include <algorithm>
#include <cmath>

namespace platform {

namespace {

constexpr double tolerance = 0.25; ///< in seconds; the times are never off by more

} // namespace

void SoundTrack::add(std::span<const float> samples, double end) {
    const double late = end - static_cast<double>(samples.size()) / sampleRate - this->end();
    if (samples.empty()) {
        knownUntil_ = late > tolerance ? end : this->end();
        return;
    }
    if (late > tolerance || !isPlaying_) {
        pending_.resize(pending_.size() + static_cast<std::size_t>(std::max(0.0, late) * sampleRate));
        drift_ = std::min(0.0, late);
    } else {
        drift_ += (late - drift_) / 32; // a moving average, as the times are inexact
    }
    pending_.insert(pending_.end(), samples.begin(), samples.end());
    isPlaying_ = true;
    knownUntil_ = this->end();
}

void SoundTrack::mixInto(std::span<float> mix) {
    const auto count = std::min(pending_.size(), mix.size());
    for (std::size_t i = 0; i < count; ++i) mix[i] += pending_[i];
    mixedUntil_ += static_cast<double>(mix.size()) / sampleRate;
    isPlaying_ = count == mix.size();

    // A sound card's clock runs slightly faster or slower than ours. If the track is off by more than 10 ms,
    // a single sample is repeated or dropped, which is inaudible.
    std::size_t used = count;
    if (drift_ > 0.01 && isPlaying_) --used;
    if (drift_ < -0.01 && used < pending_.size()) ++used;
    // After a wrong time, the track may be late by more than 0.1 s. It catches up in the next pause, by
    // dropping samples that are nearly silent.
    for (; drift_ < -0.1 && used < pending_.size() && std::abs(pending_[used]) < 0.001f; ++used)
        drift_ += 1 / sampleRate;
    pending_.erase(pending_.begin(), pending_.begin() + static_cast<std::ptrdiff_t>(used));
}

} // namespace platform
