#pragma once

#include "LavenaAudio/AudioSource.h"

#include <utility>
#include <vector>

namespace lavena::cli {

/// Plays a recording as the others' side of a live meeting. `start` delivers all of it, as fast as the
/// callback takes it, then a second of silence that closes the last utterance.
class FileSource : public AudioSource {
public:
    explicit FileSource(std::vector<float> samples) : samples_(std::move(samples)) {}

    Speaker speaker() const override { return Speaker::others; }
    void start() override;
    void stop() override {}

private:
    std::vector<float> samples_; ///< freed once played: hours of sound are large
};

} // namespace lavena::cli
