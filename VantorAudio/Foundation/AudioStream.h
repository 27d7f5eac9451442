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

/// How chunks advance if their reader is too slow.
enum class AudioStreamChunkingStrategy {
    useFixedSkip,  ///< no sample is skipped
    useMostRecent, ///< missed samples are skipped
};

/// How the stream starts.
enum class AudioStreamStartupStrategy {
    startSilent,     ///< full length, beginning with silence
    rampUpChunkSize, ///< shorter chunks, until there is enough sound
    waitForFullChunk,
};

class AudioStreamError : public platform::Error {
public:
    enum class Case { bufferTooSmall, invalidChunkSkip, invalidChunkDuration };
    explicit AudioStreamError(Case kind);
    Case kind;
};

/// Splits live sound, written in blocks of any length, into overlapping chunks of equal length. Times are in
/// seconds of the stream. Thread-safe. Callbacks run on the writer's thread.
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
    /// Sets the callback that receives each chunk as soon as it is complete. The writer gets its exceptions.
    /// It may use the stream.
    void bind(Callback callback);
    /// The same, but on a new thread for each chunk, in no particular order. The writer doesn't wait.
    void bindDetached(Callback callback);
    void unbind();

    /// Adds a block that ends at `endTime`. Fills a gap before it with silence, and replaces earlier samples
    /// that it overlaps. Without a time, it follows the last block. If the buffer is full, only the newest
    /// samples stay.
    void write(std::span<const float> samples, std::optional<double> endTime = {});
    /// Accepts any format. The buffers are one signal, so the last samples of one may be added with the next.
    void write(const platform::AVAudioPCMBuffer& buffer, std::optional<double> endTime = {});

    bool hasNewChunk() const;
    std::optional<Chunk> readChunkIfAvailable();

private:
    void deliver();
    // The caller holds the lock.
    void append(std::span<const float> samples, std::optional<double> endTime);
    std::int64_t makeRoom(std::int64_t count, std::int64_t limit, std::int64_t shiftTo);
    void forgetOldest(std::int64_t count);
    std::int64_t positionOf(double time) const;

    const Settings settings_;
    const std::int64_t chunkSize_, skipSize_;

    mutable std::mutex mutex_;
    Callback callback_;
    std::optional<platform::SampleConverter> converter_; ///< created with the first buffer
    std::vector<float> buffer_;
    std::int64_t writeIndex_ = 0; ///< samples in the buffer; if negative, how many of the next ones to drop
    std::int64_t requiredSize_;   ///< length of the next chunk
    double bufferStartTime_;
};

/// A queue of samples with a fixed capacity. Thread-safe.
class AudioBuffer {
public:
    explicit AudioBuffer(std::size_t capacity) : capacity_(capacity) {}

    /// Throws AudioStreamError `bufferTooSmall`, and adds nothing, if there isn't room for all samples.
    void append(std::span<const float> samples);
    /// Removes and returns the oldest samples, or returns nothing if there are fewer than `size`.
    std::optional<std::vector<float>> getChunk(std::size_t size) { return getChunkWithPartial(size, false); }
    /// With `allowPartial`, fewer samples are enough, but at least one.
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
