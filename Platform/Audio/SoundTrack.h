#pragma once

#include <span>
#include <vector>

namespace platform {

/// One track of a mix, 16 kHz mono. Places samples at the time they were heard, although the times passed to
/// it are some hundredths of a second off. Times are in seconds on any clock.
class SoundTrack {
public:
    static constexpr double sampleRate = 16'000;

    /// The mix begins at `start`.
    explicit SoundTrack(double start) : mixedUntil_(start), knownUntil_(start) {}

    /// Appends the next samples, which end at the time `end`. Without samples: nothing heard before `end`
    /// will follow.
    void add(std::span<const float> samples, double end);
    /// The time up to which the mix can be made without further samples.
    double knownUntil() const { return knownUntil_; }
    bool isEmpty() const { return pending_.empty(); }

    /// Adds the next stretch of this track to the mix.
    void mixInto(std::span<float> mix);

private:
    double end() const { return mixedUntil_ + static_cast<double>(pending_.size()) / sampleRate; }

    std::vector<float> pending_; ///< starts at the time `mixedUntil_`
    double mixedUntil_, knownUntil_;
    bool isPlaying_ = false; ///< the next samples directly follow `pending_`, unless their time is far off
    double drift_ = 0;       ///< seconds by which the sound was heard later than it's mixed, on average
};

} // namespace platform
