#pragma once

#include "Platform/Audio/AVAudioPCMBuffer.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <numbers>
#include <span>
#include <vector>

/// Collects what a capture delivers, and can wait for it.
class SoundProbe {
public:
    void add(const platform::AVAudioPCMBuffer& buffer) {
        add({buffer.floatChannelData(0), buffer.frameLength()});
    }
    void add(std::span<const float> samples) {
        std::lock_guard lock(mutex_);
        samples_.insert(samples_.end(), samples.begin(), samples.end());
        arrived_.notify_all();
    }

    std::vector<float> samples() const {
        std::lock_guard lock(mutex_);
        return samples_;
    }

    /// Waits until the condition is met. Returns false after half a minute.
    bool waitFor(const std::function<bool(const std::vector<float>&)>& condition) const {
        std::unique_lock lock(mutex_);
        return arrived_.wait_for(lock, std::chrono::seconds(30), [&] { return condition(samples_); });
    }

private:
    mutable std::mutex mutex_;
    mutable std::condition_variable arrived_;
    std::vector<float> samples_;
};

inline std::vector<float> tone(double hertz, double sampleRate, double seconds, double level = 0.5) {
    std::vector<float> samples(static_cast<std::size_t>(sampleRate * seconds));
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double phase = 2 * std::numbers::pi * hertz * static_cast<double>(i) / sampleRate;
        samples[i] = static_cast<float>(level * std::sin(phase));
    }
    return samples;
}

/// Returns the amplitude of the sine of this frequency in the samples.
inline double levelOf(double hertz, const float* samples, std::size_t count, double sampleRate) {
    double real = 0, imaginary = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const double phase = 2 * std::numbers::pi * hertz * static_cast<double>(i) / sampleRate;
        real += samples[i] * std::cos(phase);
        imaginary += samples[i] * std::sin(phase);
    }
    return 2 * std::hypot(real, imaginary) / static_cast<double>(count);
}

inline std::size_t countAbove(float level, const std::vector<float>& samples) {
    return std::count_if(samples.begin(), samples.end(),
                         [&](float sample) { return std::abs(sample) > level; });
}
