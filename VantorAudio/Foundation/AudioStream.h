#pragma once

#include "Platform/Audio/SampleConverter.h"
#include "Platform/System/Error.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

/// Which chunk comes next if chunks are read more slowly than sound arrives.
enum class AudioStreamChunkingStrategy {
    useFixedSkip,  ///< the next one, `chunkSkip` after the last; no sound is lost until the buffer is full
    useMostRecent, ///< the newest one; older sound is lost
};

/// How a stream of overlapping chunks begins. Without overlap, there is no difference.
enum class AudioStreamStartupStrategy {
    startSilent,      ///< the first chunk is complete, but begins with silence instead of earlier sound
    rampUpChunkSize,  ///< the first chunks are shorter
    waitForFullChunk, ///< the first chunk comes when it is full
};

class AudioStreamError : public platform::Error {
public:
    enum class Case { bufferTooSmall, invalidChunkSkip, invalidChunkDuration };
    explicit AudioStreamError(Case kind);
    Case kind;
};

/// Splits live sound, written in blocks of any length, into chunks of equal length, which may overlap. Times
/// are in seconds of the stream. Thread-safe.
class AudioStream {
public:
    struct Settings {
        double chunkDuration = 1;
        std::optional<double> chunkSkip = {}; ///< between the starts of two chunks; default: `chunkDuration`
        double streamStartTime = 0;           ///< time of the first sample
        AudioStreamChunkingStrategy chunkingStrategy = AudioStreamChunkingStrategy::useFixedSkip;
        AudioStreamStartupStrategy startupStrategy = AudioStreamStartupStrategy::startSilent;
        double sampleRate = 16000;
        std::optional<double> bufferCapacitySeconds = {}; ///< by default `chunkDuration` + `chunkSkip`
    };
    /// Throws AudioStreamError if the settings contradict each other.
    explicit AudioStream(const Settings& settings);

    const Settings& settings() const { return settings_; }
    /// Lengths in samples: of a chunk, from one chunk's start to the next, and shared by two chunks.
    std::int64_t chunkSize() const { return chunkSize_; }
    std::int64_t skipSize() const { return skipSize_; }
    std::int64_t overlapSize() const { return chunkSize_ - skipSize_; }
    double chunkOverlap() const { return settings_.chunkDuration - *settings_.chunkSkip; } ///< seconds

    struct Chunk {
        std::vector<float> samples;
        double startTime = 0;
        bool operator==(const Chunk&) const = default;
    };
    using Callback = std::function<void(const Chunk&)>;
    /// Sets the callback that receives each chunk as soon as it is complete, on the writer's thread. It may
    /// use the stream. If it throws, `write` throws the same exception.
    void bind(Callback callback);
    /// Like `bind`, but calls the callback on a new thread for each chunk. `write` doesn't wait for it, so
    /// chunks may arrive in any order.
    void bindDetached(Callback callback);
    void unbind();

    /// Adds a block of sound after the previous one or, with `endTime`, so that the block ends at that time.
    /// If this leaves a gap, silence fills it. If the block begins before the previous one has ended, it
    /// replaces all earlier sound from there on. If the buffer is full, the oldest samples are dropped.
    void write(std::span<const float> samples, std::optional<double> endTime = {});
    /// Adds a buffer of any format. All buffers are converted as one signal, so the last few samples of a
    /// buffer may only be added with the next one.
    void write(const platform::AVAudioPCMBuffer& buffer, std::optional<double> endTime = {});

    /// Returns whether `readChunkIfAvailable` would return a chunk.
    bool hasNewChunk() const;
    /// Removes and returns the next chunk. Returns nothing if there isn't enough sound yet.
    std::optional<Chunk> readChunkIfAvailable();

private:
    /// Passes all complete chunks to the callback.
    void deliver();
    // The caller of these functions must hold the lock.
    void append(std::span<const float> samples, std::optional<double> endTime);
    void dropOldest(std::int64_t count);
    std::int64_t positionOf(double time) const;

    const Settings settings_;
    const std::int64_t chunkSize_, skipSize_; ///< see chunkSize() and skipSize()

    mutable std::mutex mutex_;
    Callback callback_;
    std::optional<platform::SampleConverter> converter_; ///< for AVAudioPCMBuffers; created for the first one
    std::vector<float> buffer_;                          ///< always as long as its capacity
    std::int64_t bufferedCount_ = 0;                     ///< how many samples the buffer contains
    std::int64_t requiredSize_;                          ///< samples in the next chunk
    double bufferStartTime_;                             ///< time of the first sample in the buffer
};

/// A queue of samples with a fixed capacity. Thread-safe.
class AudioBuffer {
public:
    explicit AudioBuffer(std::size_t capacity) : capacity_(capacity) {}

    /// Throws AudioStreamError `bufferTooSmall`, and adds nothing, if there isn't room for all samples.
    void append(std::span<const float> samples);
    /// Removes and returns the oldest samples, or returns nothing if there are fewer than `size`.
    std::optional<std::vector<float>> getChunk(std::size_t size) {
        return getChunkWithPartial(size, /*allowPartial=*/false);
    }
    /// Like `getChunk`. With `allowPartial`, returns all samples if there are fewer than `requestedSize`, and
    /// nothing only if there are none.
    std::optional<std::vector<float>> getChunkWithPartial(std::size_t requestedSize, bool allowPartial);
    /// Returns all samples, but doesn't remove them.
    std::vector<float> peekAvailable() const;
    std::size_t availableSamples() const;
    void clear();
    float utilization() const; ///< how full the queue is, from 0 to 1

private:
    const std::size_t capacity_;
    mutable std::mutex mutex_;
    std::deque<float> samples_;
};

} // namespace vantor
