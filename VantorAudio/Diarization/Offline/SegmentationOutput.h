#pragma once

#include "Platform/Compute/Matrix.h"

#include <vector>

namespace vantor {

/// A chunk is the part of a recording that was in the sliding window at one step. Both matrices have one row
/// per frame. A local speaker is known only by their number within the chunk: the same person may have
/// another number in the next chunk.
struct SegmentationChunk {
    int chunkIndex = 0;
    double chunkOffsetSeconds = 0;
    double frameDuration = 0;               ///< seconds
    platform::Matrix<float> logProbs;       ///< one column per combination of speakers
    platform::Matrix<float> speakerWeights; ///< one column per local speaker: 1 while they talk, otherwise 0
};

/// All chunks of a recording, in order.
struct SegmentationOutput {
    std::vector<platform::Matrix<float>> logProbs;
    std::vector<platform::Matrix<float>> speakerWeights;
    int numChunks = 0;
    int numFrames = 0;                ///< frames per chunk
    int numSpeakers = 0;              ///< local speakers per chunk
    std::vector<double> chunkOffsets; ///< start of each chunk in seconds
    double frameDuration = 0;         ///< seconds
};

} // namespace vantor
