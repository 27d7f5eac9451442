#pragma once

#include "Auralex/Models/ModelFeatures.h"

#include <cstdint>
#include <optional>

namespace auralex {

/// The stage that turns a mel spectrogram into the text decoder's audio input.
class AudioEncoding {
public:
    virtual ~AudioEncoding() = default;
    virtual std::optional<std::int64_t> embedSize() const = 0;
    virtual std::optional<AudioEncoderOutputType>
    encodeFeatures(const FeatureExtractorOutputType& features) = 0;
};

} // namespace auralex
