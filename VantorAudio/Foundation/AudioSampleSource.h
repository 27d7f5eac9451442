#pragma once

#include <cstdint>
#include <span>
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
    /// many as there are; the rest of `destination` stays as it is.
    virtual void copySamples(std::span<float> destination, std::int64_t offset) const = 0;
};

class ArrayAudioSampleSource : public AudioSampleSource {
public:
    explicit ArrayAudioSampleSource(std::vector<float> samples) : samples_(std::move(samples)) {}

    std::int64_t sampleCount() const override { return std::int64_t(samples_.size()); }
    void copySamples(std::span<float> destination, std::int64_t offset) const override;

private:
    std::vector<float> samples_;
};

} // namespace vantor
