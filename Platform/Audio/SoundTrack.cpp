#include "Platform/Audio/SoundTrack.h"

#include <algorithm>
#include <cmath>

namespace platform {

namespace {

constexpr double tolerance = 0.25; ///< in seconds; the times are never off by more

} // namespace

void SoundTrack::add(std::span<const float> samples, double samplesEnd) {
    const double samplesBegin = samplesEnd - static_cast<double>(samples.size()) / sampleRate;
    const double gap = samplesBegin - trackEnd(); // negative if the samples overlap with the track
    if (samples.empty()) {
        completeUntil_ = gap > tolerance ? samplesEnd : trackEnd();
        return;
    }
    if (gap > tolerance || !isContinuous_) {
        // Fills a gap with silence. If the samples overlap with the track, they follow it nevertheless, so
        // they are late: `secondsEarly_` is negative.
        pending_.resize(pending_.size() + static_cast<std::size_t>(std::max(0.0, gap) * sampleRate));
        secondsEarly_ = std::min(0.0, gap);
    } else {
        secondsEarly_ += (gap - secondsEarly_) / 32; // averages about 32 gaps, as the times are inexact
    }
    pending_.insert(pending_.end(), samples.begin(), samples.end());
    isContinuous_ = true;
    completeUntil_ = trackEnd();
}

void SoundTrack::mixInto(std::span<float> mix) {
    const auto count = std::min(pending_.size(), mix.size());
    for (std::size_t i = 0; i < count; ++i) mix[i] += pending_[i];
    mixedUntil_ += static_cast<double>(mix.size()) / sampleRate;
    isContinuous_ = count == mix.size();

    // A sound card's clock runs slightly faster or slower than ours. If the track is early or late by more
    // than 10 ms, repeats or drops a single sample, which is inaudible. add() then measures `secondsEarly_`
    // again.
    std::size_t used = count;
    if (secondsEarly_ > 0.01 && isContinuous_) --used;           // repeats the last sample
    if (secondsEarly_ < -0.01 && used < pending_.size()) ++used; // drops the next one
    // If samples came with a wrong time, the track may be late by more than 0.1 s. It catches up in the next
    // pause, by dropping samples that are nearly silent. `secondsEarly_` is corrected for each of them here,
    // because add() averages over many gaps and would take too long to notice.
    for (; secondsEarly_ < -0.1 && used < pending_.size() && std::abs(pending_[used]) < 0.001f; ++used)
        secondsEarly_ += 1 / sampleRate;
    pending_.erase(pending_.begin(), pending_.begin() + static_cast<std::ptrdiff_t>(used));
}

} // namespace platform
