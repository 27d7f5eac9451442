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

/// The voice of one speaker in one chunk. It is described by two lists of numbers, `embedding256` and
/// `rho128`, which are similar for similar voices.
struct TimedEmbedding {
    int chunkIndex = 0;
    int speakerIndex = 0;            ///< index of the speaker within the chunk
    int startFrame = 0;              ///< first frame used
    int endFrame = 0;                ///< last frame used
    std::vector<float> frameWeights; ///< above 0 for each frame used
    double startTime = 0;            ///< seconds
    double endTime = 0;
    std::vector<float> embedding256;
    std::vector<double> rho128; ///< the features that PLDATransform makes of `embedding256`
};

/// Computes voice embeddings, for each speaker who says enough in a chunk, or for any span. Thread-safe.
class OfflineEmbeddingExtractor {
public:
    /// Without `pldaTransform`, only spans can be embedded. Throws OfflineDiarizationError if a model lacks a
    /// required input or output.
    OfflineEmbeddingExtractor(platform::MLModel fbankModel, platform::MLModel embeddingModel,
                              std::optional<PLDATransform> pldaTransform,
                              const OfflineDiarizerConfig& config);

    /// Processes the chunks as they arrive, until the stream ends. The embeddings are sorted by chunk, then
    /// by speaker. Throws the errors of stream, source and models, OfflineDiarizationError and
    /// platform::CancellationError.
    std::vector<TimedEmbedding>
    extractEmbeddings(const AudioSampleSource& audioSource,
                      platform::Stream<SegmentationChunk> segmentationStream) const;
    std::vector<TimedEmbedding> extractEmbeddings(const AudioSampleSource& audioSource,
                                                  const SegmentationOutput& segmentation) const;
    std::vector<TimedEmbedding> extractEmbeddings(std::vector<float> audio,
                                                  const SegmentationOutput& segmentation) const;

    /// A stretch of audio: its start and end, in seconds.
    using Span = std::pair<double, double>;

    /// Returns the embedding of a span. If the span is longer than a window, only its beginning is used.
    /// Throws OfflineDiarizationError for an invalid span.
    std::vector<float> embedSpan(const AudioSampleSource& audioSource, double startSeconds,
                                 double endSeconds) const;
    /// Returns one embedding per span: the mean over its whole length, even if that exceeds a window.
    std::vector<std::vector<float>> embedSpans(const AudioSampleSource& audioSource,
                                               std::span<const Span> spans) const;

    /// A range of samples: the first one, and the one after the last.
    using SampleRange = std::pair<std::int64_t, std::int64_t>;
    static SampleRange sampleRange(double startSeconds, double endSeconds, int sampleRate,
                                   std::int64_t sampleCount);
    /// Cuts a range into the fewest pieces of nearly equal length, none longer than a window.
    static std::vector<SampleRange> spanPieces(SampleRange range, std::int64_t windowLength);

private:
    class Extraction;

    /// A part of a span that fits into one window of the models.
    struct Piece {
        std::size_t spanIndex;
        SampleRange samples;
    };
    /// The embedding model's input for one speaker: a chunk's features, and how much each frame counts.
    struct EmbeddingInput {
        platform::MLMultiArray features;
        platform::MLMultiArray weights;
    };

    platform::MLMultiArray prepareFbankInput(std::span<const float> samples) const;
    platform::MLMultiArray prepareWeightsInput(std::span<const float> weights) const;
    std::vector<platform::MLMultiArray>
    runFbankBatch(std::span<const platform::MLMultiArray> audioArrays) const;
    std::vector<std::vector<float>> runEmbeddingBatch(std::span<const EmbeddingInput> embeddingInputs) const;
    /// Embeds each piece in a window of its own. Returns one embedding for each of the `spanCount` spans: the
    /// mean of its pieces' embeddings.
    std::vector<std::vector<float>> embedWindows(const AudioSampleSource& audioSource,
                                                 std::span<const Piece> pieces, std::size_t spanCount) const;

    platform::MLModel fbankModel_;
    platform::MLModel embeddingModel_;
    std::optional<PLDATransform> pldaTransform_;
    OfflineDiarizerConfig config_;
    platform::MLMultiArray::Shape fbankInputShape_;
    platform::MLMultiArray::Shape weightInputShape_;
    std::int64_t audioSampleCount_ = 0; ///< samples that the filterbank model takes
    std::int64_t weightFrameCount_ = 0; ///< frames whose weights the embedding model takes
    std::size_t modelBatchLimit_ = 1;
};

} // namespace vantor
