#pragma once

#include "Platform/Audio/SampleConverter.h"
#include "Platform/System/Error.h"
#include "Platform/System/Files.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace vantor {

/// A recording of mono samples with random access. Several threads can read it at the same time.
class AudioSampleSource {
public:
    virtual ~AudioSampleSource() = default;
    virtual std::int64_t sampleCount() const = 0;

    /// Copies the samples from `offset` on to the start of `destination`, as many as there are, and leaves
    /// the rest of `destination` unchanged. A negative offset counts as 0. May throw.
    virtual void copySamples(std::span<float> destination, std::int64_t offset) const = 0;
};

class ArrayAudioSampleSource : public AudioSampleSource {
public:
    /// Replaces samples that aren't finite by silence.
    explicit ArrayAudioSampleSource(std::vector<float> samples) : samples_(std::move(samples)) {
        platform::cleanSamples(samples_);
    }

    std::int64_t sampleCount() const override { return std::int64_t(samples_.size()); }
    void copySamples(std::span<float> destination, std::int64_t offset) const override;

private:
    std::vector<float> samples_;
};

/// The position of the samples in a WAV file.
struct PcmWavLayout {
    std::size_t dataOffset = 0;
    std::int64_t sampleCount = 0;
    bool operator==(const PcmWavLayout&) const = default;

    /// Returns nothing unless the file has 16-bit integer mono samples at this rate, and states how many.
    /// `head` is the beginning of the file.
    static std::optional<PcmWavLayout> parse(std::string_view head, std::uint64_t fileSize, int sampleRate);
};

/// Reads samples from a file, so that a long recording takes up no memory.
class DiskBackedAudioSampleSource : public AudioSampleSource {
public:
    /// The file must contain nothing but 32-bit floats.
    explicit DiskBackedAudioSampleSource(platform::File floats);
    DiskBackedAudioSampleSource(platform::File wavFile, const PcmWavLayout& layout);

    std::int64_t sampleCount() const override { return sampleCount_; }
    /// Throws AudioSourceError if the file has been truncated in the meantime.
    void copySamples(std::span<float> destination, std::int64_t offset) const override;

private:
    platform::File file_;
    std::optional<std::size_t> pcm16Offset_; ///< if missing: floats from the start
    std::int64_t sampleCount_;
};

/// An audio file can't be converted to samples.
class AudioSourceError : public platform::Error {
public:
    explicit AudioSourceError(const std::string& message) : Error("Processing failed: " + message) {}
};

namespace AudioSourceFactory {

struct Result {
    std::shared_ptr<const DiskBackedAudioSampleSource> source;
    double loadDuration = 0; ///< seconds
};
/// Reads a suitable WAV file in place. Converts any other audio file to a temporary one, which disappears
/// with the source or the process. Throws AudioSourceError and platform::CancellationError.
Result makeDiskBackedSource(const platform::Path& file, int targetSampleRate);

} // namespace AudioSourceFactory

/// A live input.
enum class AudioSource { microphone, system };
constexpr std::string_view description(AudioSource source) {
    return source == AudioSource::microphone ? "microphone" : "system";
}

} // namespace vantor
