#include "VantorAudio/Foundation/AudioStream.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Tasks/Task.h"
#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <cmath>

namespace vantor {

using Case = AudioStreamError::Case;

namespace {

const char* textOf(Case kind) {
    switch (kind) {
    case Case::bufferTooSmall:
        return "The buffer is too small";
    case Case::invalidChunkSkip:
        return "Chunks must advance by at least one sample and at most their length";
    case Case::invalidChunkDuration:
        break;
    }
    return "Chunks must hold at least one sample";
}

/// Converts seconds to a number of samples. Throws an AudioStreamError `errorCase` if it is below `minimum`.
std::int64_t samplesIn(double seconds, double sampleRate, std::int64_t minimum, Case errorCase) {
    const auto count = platform::numbers::truncated(std::round(seconds * sampleRate));
    if (!count || *count < minimum) throw AudioStreamError(errorCase);
    return *count;
}

/// Sets `chunkSkip` to its default if it is missing.
AudioStream::Settings withSkip(AudioStream::Settings settings) {
    if (!settings.chunkSkip) settings.chunkSkip = settings.chunkDuration;
    return settings;
}

} // namespace

AudioStreamError::AudioStreamError(Case errorKind) : Error(textOf(errorKind)), kind(errorKind) {}

AudioStream::AudioStream(const Settings& settings)
    : settings_(withSkip(settings)),
      chunkSize_(samplesIn(settings_.chunkDuration, settings_.sampleRate, 1, Case::invalidChunkDuration)),
      skipSize_(samplesIn(*settings_.chunkSkip, settings_.sampleRate, 1, Case::invalidChunkSkip)),
      requiredSize_(chunkSize_),
      bufferStartTime_(settings_.streamStartTime) {
    if (skipSize_ > chunkSize_) throw AudioStreamError(Case::invalidChunkSkip);
    const double capacity =
        settings_.bufferCapacitySeconds.value_or(settings_.chunkDuration + *settings_.chunkSkip);
    buffer_.resize(std::size_t(samplesIn(capacity, settings_.sampleRate, chunkSize_, Case::bufferTooSmall)));
    switch (settings_.startupStrategy) {
    case AudioStreamStartupStrategy::startSilent:
        // The silence is as long as the part that a chunk shares with the previous one.
        writeIndex_ = overlapSize();
        bufferStartTime_ -= chunkOverlap();
        break;
    case AudioStreamStartupStrategy::rampUpChunkSize:
        requiredSize_ = skipSize_;
        break;
    case AudioStreamStartupStrategy::waitForFullChunk:
        break;
    }
}

void AudioStream::bind(Callback callback) {
    std::lock_guard lock(mutex_);
    callback_ = std::move(callback);
}

void AudioStream::bindDetached(Callback callback) {
    bind([callback = std::move(callback)](const Chunk& chunk) {
        platform::Task<>([=] { callback(chunk); }, platform::Cancellation());
    });
}

void AudioStream::unbind() { bind({}); }

void AudioStream::write(std::span<const float> samples, std::optional<double> endTime) {
    if (samples.empty()) return;
    {
        std::lock_guard lock(mutex_);
        append(samples, endTime);
    }
    deliver();
}

void AudioStream::write(const platform::AVAudioPCMBuffer& buffer, std::optional<double> endTime) {
    {
        std::lock_guard lock(mutex_);
        std::vector<float> samples;
        if (!converter_) converter_.emplace(settings_.sampleRate);
        converter_->convert(buffer.mean(), buffer.format().sampleRate, samples);
        if (samples.empty()) return;
        // The converter holds back the last samples, so the added ones end a little earlier.
        if (endTime) *endTime -= converter_->pendingSamples() / settings_.sampleRate;
        append(samples, endTime);
    }
    deliver();
}

void AudioStream::deliver() {
    while (true) {
        const Callback callback = [&] {
            std::lock_guard lock(mutex_);
            return callback_;
        }();
        if (!callback) return;
        const auto chunk = readChunkIfAvailable();
        if (!chunk) return;
        callback(*chunk);
    }
}

bool AudioStream::hasNewChunk() const {
    std::lock_guard lock(mutex_);
    return writeIndex_ >= requiredSize_;
}

std::optional<AudioStream::Chunk> AudioStream::readChunkIfAvailable() {
    std::lock_guard lock(mutex_);
    if (writeIndex_ < requiredSize_) return std::nullopt;
    const bool skipsMissed = settings_.chunkingStrategy == AudioStreamChunkingStrategy::useMostRecent;
    const std::int64_t start = skipsMissed ? writeIndex_ - requiredSize_ : 0;
    Chunk chunk{{buffer_.begin() + start, buffer_.begin() + start + requiredSize_},
                bufferStartTime_ + double(start) / settings_.sampleRate};
    // Removes the samples that aren't part of the next chunk. After one of the shorter first chunks, there
    // are none: the next chunk begins with the same samples.
    if (requiredSize_ < chunkSize_)
        requiredSize_ = std::min(chunkSize_, requiredSize_ + skipSize_);
    else
        forgetOldest(skipsMissed ? writeIndex_ - overlapSize() : skipSize_);
    return chunk;
}

/// Converts a time to a number of samples.
std::int64_t AudioStream::positionOf(double time) const {
    constexpr double maxPosition = 1e15; // sums of such positions can't overflow
    const double position = std::round(time * settings_.sampleRate);
    return std::isnan(position) ? 0 : std::int64_t(std::clamp(position, -maxPosition, maxPosition));
}

void AudioStream::append(std::span<const float> samples, std::optional<double> endTime) {
    const auto capacity = std::int64_t(buffer_.size()), count = std::int64_t(samples.size());
    // How many samples to keep when the buffer is full. If only the most recent chunk matters, that is its
    // length.
    const std::int64_t keep =
        settings_.chunkingStrategy == AudioStreamChunkingStrategy::useMostRecent ? requiredSize_ : capacity;
    if (endTime) {
        const std::int64_t gap = positionOf(*endTime) - (positionOf(bufferStartTime_) + writeIndex_ + count);
        if (gap > 0) {
            // Fills the gap with silence, and leaves room for the block itself.
            const std::int64_t zeros = makeRoom(gap, capacity - count, keep - count);
            std::fill_n(buffer_.begin() + std::max<std::int64_t>(writeIndex_, 0), zeros, 0.0f);
            writeIndex_ += zeros;
        } else {
            // The block overlaps earlier samples: go back to where it begins, which may be before the buffer.
            writeIndex_ += gap;
            if (writeIndex_ < 0) {
                bufferStartTime_ += double(writeIndex_) / settings_.sampleRate;
                writeIndex_ = 0;
            }
        }
    }
    const std::int64_t added = makeRoom(count, capacity, keep);
    std::copy(samples.end() - added, samples.end(), buffer_.begin() + std::max<std::int64_t>(writeIndex_, 0));
    writeIndex_ += added;
}

/// Makes room for `count` new samples, and returns how many of them to add. Usually, that is all. If the
/// buffer would then have more than `limit` samples, drops the oldest until only `reducedSize` remain,
/// including the new ones. If `reducedSize` is less than `count`, only the last ones of the new samples are
/// added.
std::int64_t AudioStream::makeRoom(std::int64_t count, std::int64_t limit, std::int64_t reducedSize) {
    std::int64_t end = writeIndex_ + count;
    if (end > limit) {
        forgetOldest(end - reducedSize);
        end = reducedSize;
    }
    if (end <= 0) {
        writeIndex_ = end;
        return 0;
    }
    if (writeIndex_ >= 0) return count;
    writeIndex_ = 0;
    return end;
}

void AudioStream::forgetOldest(std::int64_t count) {
    if (count < writeIndex_)
        std::copy(buffer_.begin() + count, buffer_.begin() + writeIndex_, buffer_.begin());
    writeIndex_ -= count;
    bufferStartTime_ += double(count) / settings_.sampleRate;
}

void AudioBuffer::append(std::span<const float> samples) {
    std::lock_guard lock(mutex_);
    if (samples.size() > capacity_ - samples_.size()) throw AudioStreamError(Case::bufferTooSmall);
    samples_.insert(samples_.end(), samples.begin(), samples.end());
}

std::optional<std::vector<float>> AudioBuffer::getChunkWithPartial(std::size_t requestedSize,
                                                                   bool allowPartial) {
    std::lock_guard lock(mutex_);
    const std::size_t size = std::min(requestedSize, samples_.size());
    if (size < requestedSize && (!allowPartial || size == 0)) return std::nullopt;
    const auto end = samples_.begin() + std::ptrdiff_t(size);
    std::vector<float> chunk(samples_.begin(), end);
    samples_.erase(samples_.begin(), end);
    return chunk;
}

std::vector<float> AudioBuffer::peekAvailable() const {
    std::lock_guard lock(mutex_);
    return {samples_.begin(), samples_.end()};
}

std::size_t AudioBuffer::availableSamples() const {
    std::lock_guard lock(mutex_);
    return samples_.size();
}

void AudioBuffer::clear() {
    std::lock_guard lock(mutex_);
    samples_.clear();
}

float AudioBuffer::utilization() const {
    return capacity_ == 0 ? 0 : float(availableSamples()) / float(capacity_);
}

} // namespace vantor
