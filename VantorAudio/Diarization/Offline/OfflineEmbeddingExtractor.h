#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/Tasks/Stream.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"
#include "VantorAudio/Diarization/Offline/PLDATransform.h"
#include "VantorAudio/Diarization/Offline/SegmentationOutput.h"

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace vantor {

class AudioSampleSource;

/// What one speaker of one window sounds like.
struct TimedEmbedding {
    int chunkIndex = 0;
    int speakerIndex = 0; ///< within the window
    int startFrame = 0;   ///< first frame that was listened to
    int endFrame = 0;     ///< the last one, included
    std::vector<float> frameWeights;
    double startTime = 0; ///< seconds
    double endTime = 0;
    std::vector<float> embedding256;
    std::vector<double> rho128;
};

/// Turns sound into speaker embeddings: one for each window and each of its speakers who says enough, or one
/// for any stretch of time. Several threads may use one at the same time.
class OfflineEmbeddingExtractor {
public:
    /// Without `pldaTransform` only spans can be embedded. Throws OfflineDiarizationError for models that
    /// lack a needed input or output.
    OfflineEmbeddingExtractor(platform::MLModel fbankModel, platform::MLModel embeddingModel,
                              std::optional<PLDATransform> pldaTransform,
                              const OfflineDiarizerConfig& config);

    /// Takes the windows as they come, until the stream ends. The embeddings keep their order, and within a
    /// window that of its speakers. Throws the errors of stream, source and models, OfflineDiarizationError
    /// and platform::CancellationError.
    std::vector<TimedEmbedding>
    extractEmbeddings(const AudioSampleSource& audioSource,
                      platform::Stream<SegmentationChunk> segmentationStream) const;
    std::vector<TimedEmbedding> extractEmbeddings(const AudioSampleSource& audioSource,
                                                  const SegmentationOutput& segmentation) const;
    std::vector<TimedEmbedding> extractEmbeddings(std::vector<float> audio,
                                                  const SegmentationOutput& segmentation) const;

    /// Start and end, in seconds.
    using Span = std::pair<double, double>;

    /// The embedding of a stretch's first window. Throws OfflineDiarizationError for a stretch without sound.
    std::vector<float> embedSpan(const AudioSampleSource& audioSource, double startSeconds,
                                 double endSeconds) const;
    /// The mean embedding of each whole stretch.
    std::vector<std::vector<float>> embedSpans(const AudioSampleSource& audioSource,
                                               std::span<const Span> spans) const;

    /// First sample and the one past the last.
    using SampleRange = std::pair<std::int64_t, std::int64_t>;
    static SampleRange sampleRange(double startSeconds, double endSeconds, int sampleRate,
                                   std::int64_t sampleCount);
    /// Cuts a range into the fewest pieces of nearly equal length, none longer than a window.
    static std::vector<SampleRange> spanPieces(SampleRange range, std::int64_t windowLength);

private:
    class Extraction;

    struct Piece {
        std::size_t span;
        SampleRange samples;
    };
    /// What the embedding model listens to: a window's features, and how much each frame counts.
    struct Listening {
        platform::MLMultiArray features;
        platform::MLMultiArray weights;
    };

    platform::MLMultiArray prepareFbankInput(std::span<const float> samples) const;
    platform::MLMultiArray prepareWeightsInput(std::span<const float> weights) const;
    std::vector<platform::MLMultiArray>
    runFbankBatch(std::span<const platform::MLMultiArray> audioArrays) const;
    std::vector<std::vector<float>> runEmbeddingBatch(std::span<const Listening> listenings) const;
    std::vector<std::vector<float>> embedWindows(const AudioSampleSource& audioSource,
                                                 std::span<const Piece> pieces, std::size_t spanCount) const;

    platform::MLModel fbankModel_;
    platform::MLModel embeddingModel_;
    std::optional<PLDATransform> pldaTransform_;
    OfflineDiarizerConfig config_;
    platform::MLMultiArray::Shape fbankInputShape_;
    platform::MLMultiArray::Shape weightInputShape_;
    std::int64_t audioSampleCount_ = 0; ///< of one filterbank input
    std::int64_t weightFrameCount_ = 0; ///< of one weights input
    std::size_t modelBatchLimit_ = 1;
};

} // namespace vantor
