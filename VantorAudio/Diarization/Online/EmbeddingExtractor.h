#pragma once

#include "Platform/Compute/Matrix.h"
#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// Turns what each speaker of a chunk says into an embedding. Any thread.
class EmbeddingExtractor {
public:
    static constexpr std::int64_t windowLength = 160'000; ///< samples at 16 kHz that the model listens to
    static constexpr std::size_t embeddingSize = 256;

    explicit EmbeddingExtractor(platform::MLModel embeddingModel);

    /// One embedding a mask. A mask has a value for each frame of the window, 1 where its speaker is to be
    /// heard; one whose sum is below `minActivityThreshold` gives zeros. Shorter sound is repeated, longer
    /// sound is cut. Throws DiarizerError `embeddingExtractionFailed`, and platform::MLModelError.
    std::vector<std::vector<float>> getEmbeddings(std::span<const float> audio,
                                                  const platform::Matrix<float>& masks,
                                                  float minActivityThreshold) const;

private:
    platform::MLModel model_;
};

} // namespace vantor
