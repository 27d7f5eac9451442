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

/// How chunks advance when their reader falls behind.
enum class AudioStreamChunkingStrategy {
    useFixedSkip,  ///< no sample is skipped
    useMostRecent, ///< what was missed is skipped
};

/// What the first chunks look like.
enum class AudioStreamStartupStrategy {
    startSilent,     ///< full length, with silence in front
    rampUpChunkSize, ///< shorter ones, until there is enough
    waitForFullChunk,
};

class AudioStreamError : public platform::Error {
public:
    enum class Case { bufferTooSmall, invalidChunkSkip, invalidChunkDuration };
    explicit AudioStreamError(Case kind);
    Case kind;
};

/// Cuts live sound, written in blocks of any length, into overlapping chunks of one length. Times are seconds
/// of the stream. Any thread may write or read; with a callback, the writer's thread delivers.
class AudioStream {
public:
    struct Settings {
        double chunkDuration = 1;
        std::optional<double> chunkSkip = {}; ///< from one chunk to the next; the duration by default
        double streamStartTime = 0;
        AudioStreamChunkingStrategy chunkingStrategy = AudioStreamChunkingStrategy::useFixedSkip;
        AudioStreamStartupStrategy startupStrategy = AudioStreamStartupStrategy::startSilent;
        double sampleRate = 16000;
        std::optional<double> bufferCapacitySeconds = {}; ///< one chunk and one skip by default
    };
    /// Throws AudioStreamError.
    explicit AudioStream(const Settings& settings);

    const Settings& settings() const { return settings_; }
    std::int64_t chunkSize() const { return chunkSize_; }
    std::int64_t skipSize() const { return skipSize_; }
    std::int64_t overlapSize() const { return chunkSize_ - skipSize_; }
    double chunkOverlap() const { return settings_.chunkDuration - *settings_.chunkSkip; }

    struct Chunk {
        std::vector<float> samples;
        double startTime = 0;
        bool operator==(const Chunk&) const = default;
    };
    using Callback = std::function<void(const Chunk&)>;
    /// Gets each chunk as soon as it is complete, in place of any callback before. What it throws reaches the
    /// writer. It may use the stream.
    void bind(Callback callback);
    /// The same on a thread of its own for each chunk, in no certain order; the writer doesn't wait.
    void bindDetached(Callback callback);
    void unbind();

    /// Adds a block that ends at `endTime`: a gap before it becomes silence, and where it overlaps what is
    /// there, it wins. Without a time it follows the last block. Only the newest samples stay when the buffer
    /// is full.
    void write(std::span<const float> samples, std::optional<double> endTime = {});
    /// Any format. The buffers are one signal: what the end of one needs of the next comes with that.
    void write(const platform::AVAudioPCMBuffer& buffer, std::optional<double> endTime = {});

    bool hasNewChunk() const;
    std::optional<Chunk> readChunkIfAvailable();

private:
    void deliver();
    // These are called under the lock.
    void append(std::span<const float> samples, std::optional<double> endTime);
    std::int64_t makeRoom(std::int64_t count, std::int64_t limit, std::int64_t shiftTo);
    void forgetOldest(std::int64_t count);
    std::int64_t positionOf(double time) const;

    const Settings settings_;
    const std::int64_t chunkSize_, skipSize_;

    mutable std::mutex mutex_;
    Callback callback_;
    std::optional<platform::SampleConverter> converter_; ///< from the first buffer on
    std::vector<float> buffer_;
    std::int64_t writeIndex_ = 0; ///< samples in the buffer; below 0: so many of the next ones are dropped
    std::int64_t requiredSize_;   ///< length of the next chunk
    double bufferStartTime_;
};

/// A queue of samples with a fixed capacity. Any thread.
class AudioBuffer {
public:
    explicit AudioBuffer(std::size_t capacity) : capacity_(capacity) {}

    /// Throws AudioStreamError `bufferTooSmall`, and adds nothing, when there is no room for all.
    void append(std::span<const float> samples);
    /// Removes and returns the oldest samples; nothing when there are fewer.
    std::optional<std::vector<float>> getChunk(std::size_t size) { return getChunkWithPartial(size, false); }
    /// `allowPartial` takes what there is, if anything.
    std::optional<std::vector<float>> getChunkWithPartial(std::size_t requestedSize, bool allowPartial);
    std::vector<float> peekAvailable() const;
    std::size_t availableSamples() const;
    void clear();
    float utilization() const; ///< 0 to 1

private:
    const std::size_t capacity_;
    mutable std::mutex mutex_;
    std::deque<float> samples_;
};

} // namespace vantor
