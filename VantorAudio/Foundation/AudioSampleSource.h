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

    /// Copies samples to `destination`, beginning with the sample `offset`. If there are too few to fill
    /// `destination`, its other elements stay unchanged. A negative offset counts as 0. May throw.
    virtual void copySamples(std::span<float> destination, std::int64_t offset) const = 0;
};

/// A recording in memory.
class ArrayAudioSampleSource : public AudioSampleSource {
public:
    /// Replaces samples that aren't finite by silence.
    explicit ArrayAudioSampleSource(std::vector<float> samples) : samples_(std::move(samples)) {
        platform::replaceInvalidSamples(samples_);
    }

    std::int64_t sampleCount() const override { return std::int64_t(samples_.size()); }
    void copySamples(std::span<float> destination, std::int64_t offset) const override;

private:
    std::vector<float> samples_;
};

/// Where the samples are in a WAV file.
struct PcmWavLayout {
    std::size_t dataOffset = 0; ///< position of the first sample, in bytes
    std::int64_t sampleCount = 0;
    bool operator==(const PcmWavLayout&) const = default;

    /// Finds the samples of a WAV file, given its first bytes (`head`) and its length. Supports only mono
    /// files with 16-bit integers at this sample rate. Returns nothing for any other file, and if the file
    /// doesn't state how many samples it has.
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
    std::optional<std::size_t> pcm16Offset_; ///< start of the 16-bit samples; unset for a file of floats
    std::int64_t sampleCount_;
};

/// Thrown if an audio file can't be read or converted.
class AudioSourceError : public platform::Error {
public:
    explicit AudioSourceError(const std::string& message) : Error("Processing failed: " + message) {}
};

namespace AudioSourceFactory {

struct Result {
    std::shared_ptr<const DiskBackedAudioSampleSource> source;
    double loadDuration = 0; ///< seconds
};
/// Opens an audio file as a source of mono samples at the given rate. A 16-bit WAV file that already has this
/// format is read directly. Any other file is first converted to a temporary one, which disappears with the
/// source or when the program ends. Throws AudioSourceError and platform::CancellationError.
Result makeDiskBackedSource(const platform::Path& file, int targetSampleRate);

} // namespace AudioSourceFactory

/// An input for live sound: the microphone, or the sound that the computer plays.
enum class AudioSource { microphone, system };
constexpr std::string_view description(AudioSource source) {
    return source == AudioSource::microphone ? "microphone" : "system";
}

} // namespace vantor
