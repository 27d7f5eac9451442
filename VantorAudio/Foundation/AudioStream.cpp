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

/// Sets `chunkSkip`, the time between the starts of two chunks, to its default if it is missing.
AudioStream::Settings withSkip(AudioStream::Settings settings) {
    if (!settings.chunkSkip) settings.chunkSkip = settings.chunkDuration;
    return settings;
}

} // namespace

AudioStreamError::AudioStreamError(Case errorKind) : Error(textOf(errorKind)), kind(errorKind) {}

AudioStream::AudioStream(const Settings& settings)
    : settings_(withSkip(settings)),
      chunkSize_(samplesIn(settings_.chunkDuration, settings_.sampleRate, /*minimum=*/1,
                           Case::invalidChunkDuration)),
      skipSize_(samplesIn(*settings_.chunkSkip, settings_.sampleRate, /*minimum=*/1, Case::invalidChunkSkip)),
      requiredSize_(chunkSize_),
      bufferStartTime_(settings_.streamStartTime) {
    if (skipSize_ > chunkSize_) throw AudioStreamError(Case::invalidChunkSkip);
    const double capacity =
        settings_.bufferCapacitySeconds.value_or(settings_.chunkDuration + *settings_.chunkSkip);
    buffer_.resize(std::size_t(samplesIn(capacity, settings_.sampleRate, chunkSize_, Case::bufferTooSmall)));
    switch (settings_.startupStrategy) {
    case AudioStreamStartupStrategy::startSilent:
        // The silence is as long as the part that a chunk shares with the previous one.
        bufferedCount_ = overlapSize();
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
        // Nobody waits for this task. With a Cancellation of its own, it goes on if the writer is cancelled.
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
    return bufferedCount_ >= requiredSize_;
}

std::optional<AudioStream::Chunk> AudioStream::readChunkIfAvailable() {
    std::lock_guard lock(mutex_);
    if (bufferedCount_ < requiredSize_) return std::nullopt;
    const bool takesNewest = settings_.chunkingStrategy == AudioStreamChunkingStrategy::useMostRecent;
    const std::int64_t start = takesNewest ? bufferedCount_ - requiredSize_ : 0;
    Chunk chunk{{buffer_.begin() + start, buffer_.begin() + start + requiredSize_},
                bufferStartTime_ + double(start) / settings_.sampleRate};
    if (requiredSize_ < chunkSize_)
        // This was one of the shorter first chunks. The next one begins with the same samples.
        requiredSize_ = std::min(chunkSize_, requiredSize_ + skipSize_);
    else
        dropOldest(takesNewest ? bufferedCount_ - overlapSize() : skipSize_);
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
    std::int64_t gap = 0; // samples of silence between the previous block and this one
    if (endTime) {
        const std::int64_t start = positionOf(*endTime) - count;
        const std::int64_t previousEnd = positionOf(bufferStartTime_) + bufferedCount_;
        if (start > previousEnd) {
            gap = start - previousEnd;
        } else {
            // Removes the samples that this block replaces. It may even begin before the buffer.
            bufferedCount_ -= previousEnd - start;
            if (bufferedCount_ < 0) {
                bufferStartTime_ += double(bufferedCount_) / settings_.sampleRate;
                bufferedCount_ = 0;
            }
        }
    }

    const std::int64_t wantedSize = bufferedCount_ + gap + count;
    std::int64_t size = wantedSize;
    if (wantedSize > capacity) {
        // Keeps as much as possible, or only what the most recent chunk needs.
        const bool needsOneChunk = settings_.chunkingStrategy == AudioStreamChunkingStrategy::useMostRecent;
        size = needsOneChunk ? requiredSize_ : capacity;
        dropOldest(wantedSize - size);
    }
    // The buffer ends with the gap and the block. If they don't fit, their beginning is left out.
    const std::int64_t blockIndex = std::max<std::int64_t>(size - count, 0),
                       gapIndex = std::max<std::int64_t>(blockIndex - gap, 0);
    std::fill(buffer_.begin() + gapIndex, buffer_.begin() + blockIndex, 0.0f);
    std::ranges::copy(samples.last(std::size_t(size - blockIndex)), buffer_.begin() + blockIndex);
    bufferedCount_ = size;
}

/// Lets the buffer begin `count` samples later, and removes the samples before that.
void AudioStream::dropOldest(std::int64_t count) {
    if (count < bufferedCount_)
        std::copy(buffer_.begin() + count, buffer_.begin() + bufferedCount_, buffer_.begin());
    bufferedCount_ = std::max<std::int64_t>(bufferedCount_ - count, 0);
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
