#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace vantor {

static_assert(std::endian::native == std::endian::little);

namespace {

/// Returns the start and the number of the samples to copy.
std::pair<std::size_t, std::size_t> rangeOf(std::int64_t sampleCount, std::size_t wanted,
                                            std::int64_t offset) {
    const std::int64_t start = std::clamp<std::int64_t>(offset, 0, sampleCount);
    return {std::size_t(start), std::min(wanted, std::size_t(sampleCount - start))};
}

template<class T>
T numberAt(std::string_view bytes, std::size_t position) {
    T value;
    std::memcpy(&value, bytes.data() + position, sizeof value);
    return value;
}

constexpr std::uint16_t pcmFormat = 1, extensibleFormat = 0xFFFE;

/// `body` is that of a "fmt " chunk with at least 16 bytes.
bool isMono16Bit(std::string_view body, std::uint32_t size, int sampleRate) {
    auto format = numberAt<std::uint16_t>(body, 0);
    if (format == extensibleFormat && size >= 40 && body.size() >= 26)
        format = numberAt<std::uint16_t>(body, 24);
    return format == pcmFormat && numberAt<std::uint16_t>(body, 2) == 1 &&
           std::int64_t(numberAt<std::uint32_t>(body, 4)) == sampleRate &&
           numberAt<std::uint16_t>(body, 14) == 16;
}

} // namespace

void ArrayAudioSampleSource::copySamples(std::span<float> destination, std::int64_t offset) const {
    const auto [start, count] = rangeOf(sampleCount(), destination.size(), offset);
    std::copy_n(samples_.data() + start, count, destination.data());
}

std::optional<PcmWavLayout> PcmWavLayout::parse(std::string_view head, std::uint64_t fileSize,
                                                int sampleRate) {
    if (head.size() < 20 || !head.starts_with("RIFF") || head.substr(8, 4) != "WAVE") return std::nullopt;
    bool isSupported = false;
    for (std::size_t body = 20; body <= head.size();) {
        const std::string_view id = head.substr(body - 8, 4);
        const auto size = numberAt<std::uint32_t>(head, body - 4);
        if (id == "data") {
            // A size of 0 was never filled in, so there may still be sound.
            if (!isSupported || size == 0) return std::nullopt;
            return PcmWavLayout{body, std::int64_t(std::min<std::uint64_t>(fileSize - body, size) / 2)};
        }
        if (id == "fmt ") {
            if (head.size() - body < 16) return std::nullopt;
            isSupported = isMono16Bit(head.substr(body), size, sampleRate);
        }
        body += std::size_t(size) + size % 2 + 8; // chunks are padded to an even length
    }
    return std::nullopt;
}

DiskBackedAudioSampleSource::DiskBackedAudioSampleSource(platform::File floats)
    : file_(std::move(floats)), sampleCount_(std::int64_t(file_.size() / sizeof(float))) {}

DiskBackedAudioSampleSource::DiskBackedAudioSampleSource(platform::File wavFile, const PcmWavLayout& layout)
    : file_(std::move(wavFile)), pcm16Offset_(layout.dataOffset), sampleCount_(layout.sampleCount) {}

void DiskBackedAudioSampleSource::copySamples(std::span<float> destination, std::int64_t offset) const {
    const auto [start, count] = rangeOf(sampleCount_, destination.size(), offset);
    // Not memory-mapped: if a mapped file is truncated, the program crashes.
    const auto read = [this](std::size_t position, auto samples) {
        if (file_.readAt(position, samples.data(), samples.size_bytes()) < samples.size_bytes())
            throw AudioSourceError("The file was cut while it was read.");
    };
    if (!pcm16Offset_) return read(start * sizeof(float), destination.first(count));
    std::array<std::int16_t, 8192> piece;
    for (std::size_t done = 0; done < count;) {
        const auto samples = std::span(piece).first(std::min(piece.size(), count - done));
        read(*pcm16Offset_ + (start + done) * sizeof(std::int16_t), samples);
        for (const std::int16_t sample : samples) destination[done++] = float(sample) * 0x1p-15f;
    }
}

} // namespace vantor
