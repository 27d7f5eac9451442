#pragma once

#include "Platform/Compute/Matrix.h"
#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <span>

/// Determines which of up to three speakers talk in each frame of a chunk. Thread-safe.
namespace vantor::SegmentationProcessor {

constexpr std::size_t localSpeakers = 3;

struct Result {
    /// The speakers' activity: one row per frame, and one column per speaker, 1 while they speak.
    platform::Matrix<float> segments;
    platform::MLModel::Features featureProvider; ///< the model's complete output
};

/// Takes 16 kHz mono audio, which is cut or padded with silence to `chunkSize`. Throws DiarizerError
/// `processingFailed`, and platform::MLModelError.
Result getSegments(std::span<const float> audioChunk, const platform::MLModel& segmentationModel,
                   std::int64_t chunkSize);

} // namespace vantor::SegmentationProcessor
