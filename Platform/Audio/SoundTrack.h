#pragma once

#include <span>
#include <vector>

namespace platform {

/// One track of a mix, in 16 kHz mono. Places samples at the time when they were heard. All times are in
/// seconds, on any clock, and may be off by some hundredths of a second.
class SoundTrack {
public:
    static constexpr double sampleRate = 16'000;

    /// The mix begins at `start`.
    explicit SoundTrack(double start) : mixedUntil_(start), completeUntil_(start) {}

    /// Appends the next samples, which end at the time `samplesEnd`. Call it without samples to say that
    /// nothing else was heard before that time.
    void add(std::span<const float> samples, double samplesEnd);
    /// Returns the time up to which the mix can be made without further samples.
    double completeUntil() const { return completeUntil_; }
    bool isEmpty() const { return pending_.empty(); }

    /// Adds the next samples of this track to those in `mix`, one to each.
    void mixInto(std::span<float> mix);

private:
    double trackEnd() const { return mixedUntil_ + static_cast<double>(pending_.size()) / sampleRate; }

    std::vector<float> pending_; ///< starts at the time `mixedUntil_`
    double mixedUntil_;
    double completeUntil_;      ///< all samples up to this time have been added
    bool isContinuous_ = false; ///< the next samples directly follow `pending_`, unless their time is far off
    /// How long before their given times the samples are heard in the mix, on average. Negative if they are
    /// late.
    double secondsEarly_ = 0;
};

} // namespace platform
