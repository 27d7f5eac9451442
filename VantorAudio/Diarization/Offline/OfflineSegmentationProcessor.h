#pragma once

#include "VantorAudio/Diarization/Offline/SegmentationOutput.h"

#include <functional>

namespace platform {
class MLModel;
}

namespace vantor {

class AudioSampleSource;
struct OfflineDiarizerConfig;

/// Whether to go on handing over windows; the segmentation itself goes on in any case.
enum class SegmentationChunkContinuation { proceed, stop };

/// Slides a window over a recording and tells for each frame which of up to three speakers talk in it.
namespace OfflineSegmentationProcessor {

using ChunkHandler = std::function<SegmentationChunkContinuation(SegmentationChunk)>;

/// Hands each window to `chunkHandler` as soon as it is decoded, in order, on the caller's thread. Windows
/// before `firstWindow` are left out. Without `keepsLogProbs` only the handler gets those, which are most of
/// the result. Throws OfflineDiarizationError, the model's and the source's errors and
/// platform::CancellationError.
SegmentationOutput process(const AudioSampleSource& audioSource, const platform::MLModel& segmentationModel,
                           const OfflineDiarizerConfig& config, const ChunkHandler& chunkHandler = {},
                           int firstWindow = 0, bool keepsLogProbs = true);

} // namespace OfflineSegmentationProcessor

} // namespace vantor
