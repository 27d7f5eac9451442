#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace vantor {

static_assert(std::endian::native == std::endian::little);

namespace {

/// The samples of the source that fit: where they start, and how many.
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

std::optional<PcmWavLayout> PcmWavLayout::parse(std::string_view file, int sampleRate) {
    if (file.size() < 20 || !file.starts_with("RIFF") || file.substr(8, 4) != "WAVE") return std::nullopt;
    bool isFitting = false;
    for (std::size_t body = 20; body <= file.size();) {
        const std::string_view id = file.substr(body - 8, 4);
        const auto size = numberAt<std::uint32_t>(file, body - 4);
        if (id == "data") {
            if (!isFitting) return std::nullopt;
            return PcmWavLayout{body, std::int64_t(std::min<std::size_t>(file.size() - body, size) / 2)};
        }
        if (id == "fmt ") {
            if (file.size() - body < 16) return std::nullopt;
            isFitting = isMono16Bit(file.substr(body), size, sampleRate);
        }
        body += std::size_t(size) + size % 2 + 8; // chunks are padded to an even length
    }
    return std::nullopt;
}

DiskBackedAudioSampleSource::DiskBackedAudioSampleSource(platform::MemoryMap floats)
    : file_(std::move(floats)), sampleCount_(std::int64_t(file_.size() / sizeof(float))) {}

DiskBackedAudioSampleSource::DiskBackedAudioSampleSource(platform::MemoryMap wavFile,
                                                         const PcmWavLayout& layout)
    : file_(std::move(wavFile)), pcm16Offset_(layout.dataOffset), sampleCount_(layout.sampleCount) {}

void DiskBackedAudioSampleSource::copySamples(std::span<float> destination, std::int64_t offset) const {
    const auto [start, count] = rangeOf(sampleCount_, destination.size(), offset);
    if (count == 0) return;
    if (!pcm16Offset_) {
        std::memcpy(destination.data(), file_.data() + start * sizeof(float), count * sizeof(float));
        return;
    }
    const std::string_view samples = file_.text().substr(*pcm16Offset_ + start * 2);
    for (std::size_t i = 0; i < count; ++i)
        destination[i] = float(numberAt<std::int16_t>(samples, i * 2)) * 0x1p-15f;
}

} // namespace vantor
