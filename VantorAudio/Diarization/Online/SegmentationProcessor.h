#pragma once

#include "Platform/Compute/Matrix.h"
#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <span>

/// Tells which of up to three voices are heard in each moment of a chunk. Any thread.
namespace vantor::SegmentationProcessor {

constexpr std::size_t localSpeakers = 3;

struct Result {
    platform::Matrix<float> segments; ///< one row a frame, one column a speaker: 1 while they speak
    platform::MLModel::Features featureProvider; ///< everything that the model said
};

/// Sound is 16 kHz mono. A chunk of another length is cut, or filled up with silence. Throws DiarizerError
/// `processingFailed`, and platform::MLModelError.
Result getSegments(std::span<const float> audioChunk, const platform::MLModel& segmentationModel,
                   std::int64_t chunkSize);

} // namespace vantor::SegmentationProcessor
