#pragma once

#include <span>
#include <vector>

namespace platform {

/// One of the sounds that a mix is made of, 16 kHz mono: it puts what comes where it was heard, though the
/// times that it is given are some hundredths of a second off. Times are seconds on any clock. A value.
class SoundTrack {
public:
    static constexpr double sampleRate = 16'000;

    /// The mix begins there.
    explicit SoundTrack(double start) : mixed_(start), known_(start) {}

    /// Takes the samples that follow those before. They end at `end`; without any, nothing is to come that
    /// was heard before.
    void add(std::span<const float> samples, double end);
    /// How far the mix can be made without what comes next.
    double knownUntil() const { return known_; }
    bool isEmpty() const { return waiting_.empty(); }

    /// Adds the stretch that follows the last one.
    void mixInto(std::span<float> mix);

private:
    double end() const { return mixed_ + static_cast<double>(waiting_.size()) / sampleRate; }

    std::vector<float> waiting_; ///< from `mixed_` on
    double mixed_, known_;
    bool isPlaying_ = false; ///< what comes next belongs right behind `waiting_`, unless it's far off
    double drift_ = 0;       ///< how much later than it is mixed the sound was heard, on average
};

} // namespace platform
