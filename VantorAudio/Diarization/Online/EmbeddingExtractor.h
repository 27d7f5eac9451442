#pragma once

#include "Platform/Compute/Matrix.h"
#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// Computes an embedding for each speaker of a chunk. This is a list of numbers that describes the voice.
/// Thread-safe.
class EmbeddingExtractor {
public:
    static constexpr std::int64_t windowLength = 160'000; ///< the model's input: 10 s at 16 kHz
    static constexpr std::size_t embeddingSize = 256;

    explicit EmbeddingExtractor(platform::MLModel embeddingModel);

    /// Returns one embedding per mask. A mask has one value per frame of the window: 1 to listen to it, 0 to
    /// ignore it. If a mask's sum is below `minActivityThreshold`, its embedding is all zeros. Audio shorter
    /// than the window is repeated, longer audio is cut. Throws DiarizerError `embeddingExtractionFailed`,
    /// and platform::MLModelError.
    std::vector<std::vector<float>> getEmbeddings(std::span<const float> audio,
                                                  const platform::Matrix<float>& masks,
                                                  float minActivityThreshold) const;

private:
    platform::MLModel model_;
};

} // namespace vantor
