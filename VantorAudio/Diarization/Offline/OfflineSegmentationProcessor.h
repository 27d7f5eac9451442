#pragma once

#include "VantorAudio/Diarization/Offline/SegmentationOutput.h"

#include <functional>

namespace platform {
class MLModel;
}

namespace vantor {

class AudioSampleSource;
struct OfflineDiarizerConfig;

/// Whether the handler wants further chunks. The segmentation itself continues in any case.
enum class SegmentationChunkContinuation { proceed, stop };

/// Slides a window over a recording and determines for each frame which of up to three speakers are talking.
namespace OfflineSegmentationProcessor {

using ChunkHandler = std::function<SegmentationChunkContinuation(SegmentationChunk)>;

/// Passes each chunk to `chunkHandler` as soon as it is decoded, in order, on the caller's thread. Skips the
/// chunks before `firstChunk`. Without `keepsLogProbs`, only the handler gets the log probabilities,
/// because they would take most of the result's memory. Throws OfflineDiarizationError,
/// platform::CancellationError, and the errors of model and source.
SegmentationOutput process(const AudioSampleSource& audioSource, const platform::MLModel& segmentationModel,
                           const OfflineDiarizerConfig& config, const ChunkHandler& chunkHandler = {},
                           int firstChunk = 0, bool keepsLogProbs = true);

} // namespace OfflineSegmentationProcessor

} // namespace vantor
