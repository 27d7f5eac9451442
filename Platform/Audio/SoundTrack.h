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
    explicit SoundTrack(double start) : mixedUntil_(start), knownUntil_(start) {}

    /// Appends the next samples, which end at the time `end`. Call it without samples to say that nothing
    /// else was heard before `end`.
    void add(std::span<const float> samples, double end);
    /// Returns the time up to which the mix can be made without further samples.
    double completeUntil() const { return knownUntil_; }
    bool isEmpty() const { return pending_.empty(); }

    /// Adds the next part of this track, as long as `mix`, to the mix.
    void mixInto(std::span<float> mix);

private:
    double end() const { return mixedUntil_ + static_cast<double>(pending_.size()) / sampleRate; }

    std::vector<float> pending_; ///< starts at the time `mixedUntil_`
    double mixedUntil_, knownUntil_;
    bool isPlaying_ = false; ///< the next samples directly follow `pending_`, unless their time is far off
    double drift_ = 0;       ///< seconds by which the sound was heard later than it's mixed, on average
};

} // namespace platform
