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

/// A recording of mono samples that can be read at any place. Reading changes nothing, so several threads may
/// read at once.
class AudioSampleSource {
public:
    virtual ~AudioSampleSource() = default;
    virtual std::int64_t sampleCount() const = 0;

    /// Copies the samples from `offset` on (a negative one counts as 0) to the front of `destination`, as
    /// many as there are; the rest of `destination` stays as it is. May throw.
    virtual void copySamples(std::span<float> destination, std::int64_t offset) const = 0;
};

class ArrayAudioSampleSource : public AudioSampleSource {
public:
    /// What is no sound in the samples becomes silence.
    explicit ArrayAudioSampleSource(std::vector<float> samples) : samples_(std::move(samples)) {
        platform::cleanSamples(samples_);
    }

    std::int64_t sampleCount() const override { return std::int64_t(samples_.size()); }
    void copySamples(std::span<float> destination, std::int64_t offset) const override;

private:
    std::vector<float> samples_;
};

/// Where the samples lie in a WAV file.
struct PcmWavLayout {
    std::size_t dataOffset = 0;
    std::int64_t sampleCount = 0;
    bool operator==(const PcmWavLayout&) const = default;

    /// Nothing unless the file, of which `head` is the beginning, holds 16-bit whole numbers, one channel, at
    /// that rate, and says how many.
    static std::optional<PcmWavLayout> parse(std::string_view head, std::uint64_t fileSize, int sampleRate);
};

/// Samples in a file, so that a long recording takes no memory of its own.
class DiskBackedAudioSampleSource : public AudioSampleSource {
public:
    /// A file of 32-bit floats and nothing else.
    explicit DiskBackedAudioSampleSource(platform::File floats);
    DiskBackedAudioSampleSource(platform::File wavFile, const PcmWavLayout& layout);

    std::int64_t sampleCount() const override { return sampleCount_; }
    /// Throws AudioSourceError when the file has been cut since.
    void copySamples(std::span<float> destination, std::int64_t offset) const override;

private:
    platform::File file_;
    std::optional<std::size_t> pcm16Offset_; ///< nothing: floats from the start
    std::int64_t sampleCount_;
};

/// An audio file that can't be made into samples.
class AudioSourceError : public platform::Error {
public:
    explicit AudioSourceError(const std::string& message) : Error("Processing failed: " + message) {}
};

namespace AudioSourceFactory {

struct Result {
    std::shared_ptr<const DiskBackedAudioSampleSource> source;
    double loadDuration = 0; ///< seconds
};
/// Reads a fitting WAV file in place, and converts any other audio file into one of its own that vanishes
/// with the source, or with this process. Throws AudioSourceError and platform::CancellationError.
Result makeDiskBackedSource(const platform::Path& file, int targetSampleRate);

} // namespace AudioSourceFactory

/// A live input.
enum class AudioSource { microphone, system };
constexpr std::string_view description(AudioSource source) {
    return source == AudioSource::microphone ? "microphone" : "system";
}

} // namespace vantor
