#include "LavenaAudio/SpeakerAudioBuffer.h"

#include "Platform/System/Log.h"

#include <algorithm>
#include <utility>

namespace lavena {

namespace {

constexpr std::int64_t chunkSamples = 480'000; // 30 s at 16 kHz

/// Converts a sample to 16 bits. NaN becomes the highest value.
std::int16_t encoded(float sample) {
    return std::int16_t((sample < 1 ? std::max(sample, -1.0f) : 1.0f) * 32767);
}

} // namespace

SpeakerAudioBuffer::SpeakerAudioBuffer(double maxSeconds)
    : maxSamples_(std::int64_t(maxSeconds * sampleRate)) {}

void SpeakerAudioBuffer::append(std::span<const float> samples, std::int64_t position) {
    if (samples.empty() || position < 0) return;
    const auto count = std::int64_t(samples.size());
    std::unique_lock lock(mutex_);
    if (storedSamples_ + count > maxSamples_ || (!chunks_.empty() && position < chunks_.back().end())) {
        if (isLossLogged_) return;
        isLossLogged_ = true;
        lock.unlock();
        platform::log(platform::LogLevel::warning, "local.lavena", "speakers",
                      "Audio at " + std::to_string(position / sampleRate) +
                          " s was not kept for speaker identification; later losses are not logged.");
        return;
    }
    for (std::int64_t at = 0; at < count;) {
        // Begin a new chunk after a gap, or if the last one is full.
        if (chunks_.empty() || chunks_.back().end() < position + at || chunks_.back().count == chunkSamples)
            chunks_.push_back(
                {position + at, 0, std::make_shared_for_overwrite<std::int16_t[]>(chunkSamples)});
        Chunk& chunk = chunks_.back();
        const std::int64_t copied = std::min(chunkSamples - chunk.count, count - at);
        std::transform(samples.begin() + at, samples.begin() + at + copied, chunk.samples.get() + chunk.count,
                       encoded);
        chunk.count += copied;
        storedSamples_ += copied;
        at += copied;
    }
}

std::int64_t SpeakerAudioBuffer::endPosition() const {
    std::lock_guard lock(mutex_);
    return chunks_.empty() ? 0 : chunks_.back().end();
}

std::int64_t SpeakerAudioBuffer::storedSamples() const {
    std::lock_guard lock(mutex_);
    return storedSamples_;
}

std::shared_ptr<const SpeakerAudioSnapshot> SpeakerAudioBuffer::snapshot() const {
    std::lock_guard lock(mutex_);
    return std::shared_ptr<const SpeakerAudioSnapshot>(new SpeakerAudioSnapshot(chunks_));
}

void SpeakerAudioBuffer::clear() {
    std::lock_guard lock(mutex_);
    chunks_.clear();
    storedSamples_ = 0;
}

SpeakerAudioSnapshot::SpeakerAudioSnapshot(std::vector<SpeakerAudioBuffer::Chunk> chunks)
    : chunks_(std::move(chunks)), endPosition_(chunks_.empty() ? 0 : chunks_.back().end()) {}

void SpeakerAudioSnapshot::copySamples(std::span<float> destination, std::int64_t offset) const {
    std::ranges::fill(destination, 0.0f);
    const std::int64_t end = offset + std::int64_t(destination.size());
    // Begin with the first chunk that ends after the offset.
    auto chunk = std::ranges::partition_point(
        chunks_, [offset](const SpeakerAudioBuffer::Chunk& before) { return before.end() <= offset; });
    for (; chunk != chunks_.end() && chunk->start < end; ++chunk) {
        const std::int64_t from = std::max(offset, chunk->start), to = std::min(end, chunk->end());
        const std::int16_t* samples = chunk->samples.get() + (from - chunk->start);
        std::transform(samples, samples + (to - from), destination.begin() + (from - offset),
                       [](std::int16_t sample) { return float(sample) / 32768; });
    }
}

std::vector<float> SpeakerAudioSnapshot::floats() const {
    std::vector<float> samples(static_cast<std::size_t>(endPosition_));
    copySamples(samples, 0);
    return samples;
}

} // namespace lavena
