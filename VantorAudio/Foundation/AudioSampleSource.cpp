#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace vantor {

static_assert(std::endian::native == std::endian::little);

namespace {

/// Returns which of the wanted samples exist: the index of the first one, and their number.
std::pair<std::size_t, std::size_t> rangeOf(std::int64_t sampleCount, std::size_t wantedCount,
                                            std::int64_t offset) {
    const std::int64_t start = std::clamp<std::int64_t>(offset, 0, sampleCount);
    return {std::size_t(start), std::min(wantedCount, std::size_t(sampleCount - start))};
}

template<class T>
T numberAt(std::string_view bytes, std::size_t position) {
    T value;
    std::memcpy(&value, bytes.data() + position, sizeof value);
    return value;
}

constexpr std::uint16_t pcmFormat = 1, extensibleFormat = 0xFFFE;

/// Checks the part of a WAV file that describes the samples: its "fmt " chunk, which has `chunkSize` bytes.
/// `bytes` are the file's bytes from there on, at least 16. They contain the format at byte 0, the number of
/// channels at 2, the sample rate at 4 and the bits per sample at 14. An extensible description has 40 bytes,
/// and the actual format at byte 24.
bool isMono16Bit(std::string_view bytes, std::uint32_t chunkSize, int sampleRate) {
    auto format = numberAt<std::uint16_t>(bytes, 0);
    if (format == extensibleFormat && chunkSize >= 40 && bytes.size() >= 26)
        format = numberAt<std::uint16_t>(bytes, 24);
    return format == pcmFormat && numberAt<std::uint16_t>(bytes, 2) == 1 &&
           std::int64_t(numberAt<std::uint32_t>(bytes, 4)) == sampleRate &&
           numberAt<std::uint16_t>(bytes, 14) == 16;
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
    // After the first 12 bytes, a WAV file consists of chunks. Each has a name of 4 bytes, its size in 4
    // bytes, and its body. So the first body begins at byte 20.
    for (std::size_t body = 20; body <= head.size();) {
        const std::string_view id = head.substr(body - 8, 4);
        const auto size = numberAt<std::uint32_t>(head, body - 4);
        if (id == "data") {
            // Live recorders fill in the size at the end. If it is still 0, the number of samples is unknown.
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
    // Mapping the file into memory would be simpler. But if another program then truncated the file, this one
    // would crash.
    const auto read = [this](std::size_t position, auto samples) {
        if (file_.readAt(position, samples.data(), samples.size_bytes()) < samples.size_bytes())
            throw AudioSourceError("The file was truncated while it was being read.");
    };
    const bool hasFloats = !pcm16Offset_;
    if (hasFloats) return read(start * sizeof(float), destination.first(count));
    std::array<std::int16_t, 8192> piece; // samples are converted in pieces of this size
    for (std::size_t done = 0; done < count;) {
        const auto samples = std::span(piece).first(std::min(piece.size(), count - done));
        read(*pcm16Offset_ + (start + done) * sizeof(std::int16_t), samples);
        // Dividing by 2^15 scales the integers to -1 to 1.
        for (const std::int16_t sample : samples) destination[done++] = float(sample) * 0x1p-15f;
    }
}

} // namespace vantor
