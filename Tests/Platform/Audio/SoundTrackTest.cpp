#include "Platform/Audio/SoundTrack.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace {

using platform::SoundTrack;

constexpr std::size_t samplesPerSecond = 16000, beepSamples = samplesPerSecond / 10;

/// A program that beeps at the beginning of every second, recorded by a sound card whose clock is slightly
/// off, in pieces whose timestamps are up to 30 ms off.
class SoundTrackTest : public testing::Test {
protected:
    void play(double seconds, double timestampError = 0) {
        for (const double end = now_ + seconds; now_ < end;) {
            std::vector<float> piece(static_cast<std::size_t>(pieceSeconds_ * samplesPerSecond));
            for (float& sample : piece) {
                sample = std::fmod(now_, 1) < 0.1 ? 0.5f : 0.0f;
                now_ += 1.0 / samplesPerSecond / speed;
            }
            track_.add(piece, now_ + timestampError + jitter_(random_));
            mix();
        }
    }
    /// Mixes what is complete, in pieces of 0.1 s.
    void mix() {
        while (mixedSeconds() + 0.1 <= std::min(track_.completeUntil(), now_)) {
            std::vector<float> next(samplesPerSecond / 10);
            track_.mixInto(next);
            mix_.insert(mix_.end(), next.begin(), next.end());
        }
    }
    double mixedSeconds() const { return static_cast<double>(mix_.size()) / samplesPerSecond; }

    /// Checks that the beeps of the last seconds are complete. Returns the largest distance, in seconds, of a
    /// beep from the beginning of a second. It's negative if the beep is early.
    double maxBeepOffset(std::size_t lastSeconds) const {
        double farthest = 0;
        for (std::size_t i = mix_.size() - lastSeconds * samplesPerSecond; i + beepSamples < mix_.size();
             ++i) {
            const bool isBeepStart = mix_[i] != 0 && mix_[i - 1] == 0;
            if (!isBeepStart) continue;
            const double seconds = static_cast<double>(i) / samplesPerSecond;
            const auto begin = mix_.begin() + static_cast<std::ptrdiff_t>(i);
            const auto length = std::find(begin, mix_.end(), 0.0f) - begin;
            EXPECT_NEAR(static_cast<double>(length), beepSamples, 5) << "at " << seconds;
            const double offset = std::remainder(seconds, 1);
            if (std::abs(offset) > std::abs(farthest)) farthest = offset;
        }
        return farthest;
    }

    double speed = 1; ///< of the sound card's clock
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
        EXPECT_LT(std::abs(maxBeepOffset(/*lastSeconds=*/500)), 0.04) << clock;
    }
}

TEST_F(SoundTrackTest, FillsMissingSoundWithSilence) {
    play(5);
    now_ += 8; // the sound of this time is lost
    track_.add({}, now_);
    mix();
    EXPECT_GT(mixedSeconds(), now_ - 0.2) << "the mix needn't wait";
    play(5);
    EXPECT_LT(std::abs(maxBeepOffset(/*lastSeconds=*/5)), 0.04);
}

TEST_F(SoundTrackTest, RecoversFromAWrongTimestamp) {
    play(5);
    play(0.1, /*timestampError=*/0.6);
    play(10);
    EXPECT_LT(std::abs(maxBeepOffset(/*lastSeconds=*/5)), 0.15) << "still late by the wrong 0.6 s";
}

} // namespace
