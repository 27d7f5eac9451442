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

/// Keeps the sound of the other people in a meeting, so that their voices can be told apart. The sound is
/// 16 kHz mono and stays in memory. Positions count samples from the meeting's start. Gaps in the sound take
/// no memory. Thread-safe.
class SpeakerAudioBuffer {
public:
    static constexpr int sampleRate = 16'000;

    explicit SpeakerAudioBuffer(double maxSeconds);

    /// Appends all of these samples, or none. `position` is that of the first one. They are dropped if the
    /// buffer would then hold more than `maxSeconds` of sound, or if they begin before the end of the stored
    /// sound. Only the first such loss is logged.
    void append(std::span<const float> samples, std::int64_t position);

    std::int64_t endPosition() const;   ///< the position after the last stored sample; 0 if there are none
    std::int64_t storedSamples() const; ///< how many samples are stored, without the gaps
    /// Returns everything stored so far, without copying the sound.
    std::shared_ptr<const SpeakerAudioSnapshot> snapshot() const;
    void clear();

private:
    friend class SpeakerAudioSnapshot;
    /// A stretch of sound without gaps. Samples never change once written, so snapshots can read them while
    /// more are appended.
    struct Chunk {
        std::int64_t start = 0; ///< position of the first sample
        std::int64_t count = 0; ///< number of samples so far
        std::shared_ptr<std::int16_t[]> samples;

        std::int64_t end() const { return start + count; }
    };

    std::int64_t maxSamples_;
    mutable std::mutex mutex_;
    std::vector<Chunk> chunks_;
    std::int64_t storedSamples_ = 0;
    bool isLossLogged_ = false;
};

/// The contents of a SpeakerAudioBuffer at one moment. They never change, so a snapshot is thread-safe.
class SpeakerAudioSnapshot : public vantor::AudioSampleSource {
public:
    /// Counts the samples in the gaps, too, which are 0.
    std::int64_t sampleCount() const override { return endPosition_; }
    double duration() const { return double(endPosition_) / SpeakerAudioBuffer::sampleRate; }

    /// Fills the destination with the sound from position `offset` on, and with zeros where nothing is
    /// stored.
    void copySamples(std::span<float> destination, std::int64_t offset) const override;
    std::vector<float> floats() const; ///< all of the sound, with zeros in the gaps

private:
    friend class SpeakerAudioBuffer;
    explicit SpeakerAudioSnapshot(std::vector<SpeakerAudioBuffer::Chunk> chunks);

    std::vector<SpeakerAudioBuffer::Chunk> chunks_;
    std::int64_t endPosition_ = 0; ///< the position after the last stored sample
};

} // namespace lavena
