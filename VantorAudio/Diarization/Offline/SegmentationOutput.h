#pragma once

#include "Platform/Compute/Matrix.h"

#include <vector>

namespace vantor {

/// One analysed window: one row a frame in both matrices.
struct SegmentationChunk {
    int chunkIndex = 0;
    double chunkOffsetSeconds = 0;
    double frameDuration = 0;               ///< seconds
    platform::Matrix<float> logProbs;       ///< by combination of speakers
    platform::Matrix<float> speakerWeights; ///< by local speaker: 1 where the speaker talks, else 0
};

/// All windows of a recording, in order.
struct SegmentationOutput {
    std::vector<platform::Matrix<float>> logProbs;
    std::vector<platform::Matrix<float>> speakerWeights;
    int numChunks = 0;
    int numFrames = 0;                ///< a window
    int numSpeakers = 0;              ///< a window
    std::vector<double> chunkOffsets; ///< seconds
    double frameDuration = 0;         ///< seconds
};

} // namespace vantor
