#pragma once

#include "LavenaAudio/AudioSource.h"

#include <utility>
#include <vector>

namespace lavena::cli {

/// A recording in the place of what the others say in a live meeting. `start` plays all of it, as fast as it
/// is taken, then a second of silence that closes the last utterance.
class FileSource : public AudioSource {
public:
    explicit FileSource(std::vector<float> samples) : samples_(std::move(samples)) {}

    Speaker speaker() const override { return Speaker::others; }
    void start() override;
    void stop() override {}

private:
    std::vector<float> samples_; ///< let go when played: hours of sound are large
};

} // namespace lavena::cli
