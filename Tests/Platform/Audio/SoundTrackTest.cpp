#include "Platform/Audio/SoundTrack.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace {

using platform::SoundTrack;

/// A program that beeps every second, recorded by a sound card whose clock is slightly off, in pieces whose
/// timestamps are up to 30 ms off.
class SoundTrackTest : public testing::Test {
protected:
    /// Plays this many seconds. `offset` is added to the timestamps.
    void play(double seconds, double offset = 0) {
        for (const double end = now_ + seconds; now_ < end;) {
            std::vector<float> piece(static_cast<std::size_t>(pieceSeconds_ * 16000));
            for (float& sample : piece) {
                sample = std::fmod(now_, 1) < 0.1 ? 0.5f : 0.0f;
                now_ += 1 / 16000.0 / speed;
            }
            track_.add(piece, now_ + offset + jitter_(random_));
            mix();
        }
    }
    void mix() {
        std::vector<float> next(1600);
        for (; mixed() + 0.1 <= std::min(track_.completeUntil(), now_); next.assign(1600, 0)) {
            track_.mixInto(next);
            mix_.insert(mix_.end(), next.begin(), next.end());
        }
    }
    double mixed() const { return static_cast<double>(mix_.size()) / 16000; }

    /// Returns how far the last beeps are from their full seconds. Checks that they are complete.
    double displacement(int beeps) const {
        double farthest = 0;
        for (std::size_t i = mix_.size() - static_cast<std::size_t>(beeps) * 16000; i + 1600 < mix_.size();
             ++i) {
            if (mix_[i] == 0 || mix_[i - 1] != 0) continue;
            const auto length = std::find(mix_.begin() + static_cast<std::ptrdiff_t>(i), mix_.end(), 0.0f) -
                                mix_.begin() - static_cast<std::ptrdiff_t>(i);
            EXPECT_NEAR(static_cast<double>(length), 1600, 5) << "at " << static_cast<double>(i) / 16000;
            const double place = std::remainder(static_cast<double>(i) / 16000, 1);
            if (std::abs(place) > std::abs(farthest)) farthest = place;
        }
        return farthest;
    }

    double speed = 1;
    SoundTrack track_{0};
    std::vector<float> mix_;
    double now_ = 0;

private:
    double pieceSeconds_ = 0.05;
    std::mt19937 random_;
    std::uniform_real_distribution<> jitter_{-0.03, 0.03};
};

TEST_F(SoundTrackTest, CompensatesForClockDrift) {
    for (const double clock : {1.0, 1.0002, 0.9998}) {
        speed = clock;
        play(600);
        EXPECT_LT(std::abs(displacement(500)), 0.04) << clock;
    }
}

TEST_F(SoundTrackTest, FillsMissingSoundWithSilence) {
    play(5);
    now_ += 8; // the sound of this time is lost
    track_.add({}, now_);
    mix();
    EXPECT_GT(mixed(), now_ - 0.2) << "the mix needn't wait";
    play(5);
    EXPECT_LT(std::abs(displacement(5)), 0.04);
}

TEST_F(SoundTrackTest, RecoversFromAWrongTimestamp) {
    play(5);
    play(0.1, 0.6);
    play(10);
    EXPECT_LT(std::abs(displacement(5)), 0.15) << "half a second has been made up for";
}

} // namespace
