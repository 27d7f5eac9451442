#pragma once

#include "Auralex/Models/ModelFeatures.h"

#include <cstdint>
#include <optional>

namespace auralex {

/// The stage of a transcription that turns a mel spectrogram, the loudness of each pitch over time, into the
/// input of the text decoder.
class AudioEncoding {
public:
    virtual ~AudioEncoding() = default;
    /// Returns how many values describe one frame of audio, or nothing if that isn't known.
    virtual std::optional<std::int64_t> embedSize() const = 0;
    /// Encodes the spectrogram of one window of audio. The transcription fails if this returns nothing.
    virtual std::optional<AudioEncoderOutputType>
    encodeFeatures(const FeatureExtractorOutputType& features) = 0;
};

} // namespace auralex
