#pragma once

#include "LavenaAudio/AudioSource.h"

#include <utility>
#include <vector>

namespace lavena::cli {

/// Plays a recording as if the other people said it in a live meeting. start() delivers the whole recording
/// and then a second of silence, as fast as the callback takes them, and returns after that.
class FileSource : public AudioSource {
public:
    explicit FileSource(std::vector<float> samples) : samples_(std::move(samples)) {}

    Speaker speaker() const override { return Speaker::others; }
    void start() override;
    void stop() override {}

private:
    std::vector<float> samples_; ///< freed once played, because hours of sound take much memory
};

} // namespace lavena::cli
