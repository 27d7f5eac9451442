#pragma once

#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace lavena {

class SpeakerAudioSnapshot;

/// What the others said in a meeting, in memory only: 16 kHz mono in 16 bits a sample, each stretch at its
/// place on the meeting's timeline. Silence between stretches takes no room. Any thread.
class SpeakerAudioBuffer {
public:
    static constexpr int sampleRate = 16'000;

    explicit SpeakerAudioBuffer(double maxSeconds);

    /// Samples that would exceed the capacity, or begin before the end of what is stored, are dropped
    /// together; the log tells of the first such loss.
    void append(std::span<const float> samples, std::int64_t position);

    std::int64_t endPosition() const; ///< just after the last stored sample
    std::int64_t storedSamples() const;
    /// All that is stored, as it is now. Copies no sound.
    std::shared_ptr<const SpeakerAudioSnapshot> snapshot() const;
    void clear();

private:
    friend class SpeakerAudioSnapshot;
    /// Its samples never move, and what is written stays as it is: snapshots read them while more are added
    /// behind.
    struct Chunk {
        std::int64_t start = 0;
        std::int64_t count = 0;
        std::shared_ptr<std::int16_t[]> samples;

        std::int64_t end() const { return start + count; }
    };

    std::int64_t maxSamples_;
    mutable std::mutex mutex_;
    std::vector<Chunk> chunks_;
    std::int64_t stored_ = 0;
    bool lossLogged_ = false;
};

/// A meeting's sound up to some moment. Never changes; any thread.
class SpeakerAudioSnapshot : public vantor::AudioSampleSource {
public:
    std::int64_t sampleCount() const override { return sampleCount_; }
    double duration() const { return double(sampleCount_) / SpeakerAudioBuffer::sampleRate; }

    /// Fills the destination with the sound from `offset` on; zeros where there is none.
    void copySamples(std::span<float> destination, std::int64_t offset) const override;
    std::vector<float> floats() const; ///< all of it

private:
    friend class SpeakerAudioBuffer;
    explicit SpeakerAudioSnapshot(std::vector<SpeakerAudioBuffer::Chunk> chunks);

    std::vector<SpeakerAudioBuffer::Chunk> chunks_;
    std::int64_t sampleCount_ = 0;
};

} // namespace lavena
