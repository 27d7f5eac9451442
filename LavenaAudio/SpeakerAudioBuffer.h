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

/// The others' side of a meeting, kept in memory only: 16 kHz mono, 16 bits per sample, each stretch at its
/// position on the meeting's timeline. Gaps between stretches take no memory. Thread-safe.
class SpeakerAudioBuffer {
public:
    static constexpr int sampleRate = 16'000;

    explicit SpeakerAudioBuffer(double maxSeconds);

    /// Appends the samples, or drops all of them if they would exceed the capacity or begin before the end of
    /// what is stored. Only the first such loss is logged.
    void append(std::span<const float> samples, std::int64_t position);

    std::int64_t endPosition() const; ///< just after the last stored sample
    std::int64_t storedSamples() const;
    /// Returns everything stored so far, without copying the sound.
    std::shared_ptr<const SpeakerAudioSnapshot> snapshot() const;
    void clear();

private:
    friend class SpeakerAudioSnapshot;
    /// Samples never move or change once written, so snapshots can read them while more are appended.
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

/// The others' side of a meeting up to some moment. Immutable, thread-safe.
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
