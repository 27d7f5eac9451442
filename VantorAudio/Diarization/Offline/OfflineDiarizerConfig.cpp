#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"

#include "Platform/Text/Numbers.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"

#include <algorithm>

namespace vantor {
namespace {

using Case = OfflineDiarizationError::Case;

/// Throws unless the condition is true. Conditions are written so that NaN fails them.
void require(bool condition, const std::string& message, Case kind = Case::invalidConfiguration) {
    if (!condition) throw OfflineDiarizationError(kind, message);
}

template<class T>
std::string text(T value) {
    if constexpr (std::is_integral_v<T>)
        return std::to_string(value);
    else
        return platform::numbers::toText(value, /*keepsPointZero=*/true);
}

} // namespace

OfflineDiarizerConfig OfflineDiarizerConfig::fromFlat(const FlatSettings& flat) {
    return {
        .segmentation = {.windowDurationSeconds = flat.windowDuration,
                         .sampleRate = flat.sampleRate,
                         .minDurationOn = flat.segmentationMinDurationOn,
                         .minDurationOff = flat.segmentationMinDurationOff,
                         .stepRatio = flat.segmentationStepRatio,
                         .speechOnsetThreshold = flat.speechOnsetThreshold,
                         .speechOffsetThreshold = flat.speechOffsetThreshold},
        .embedding = {flat.embeddingBatchSize, flat.embeddingExcludeOverlap, flat.minSegmentDuration,
                      flat.embeddingSkipStrategy},
        .clustering = {.threshold = flat.clusteringThreshold, .warmStartFa = flat.Fa, .warmStartFb = flat.Fb},
        .vbx = {flat.maxVBxIterations, flat.convergenceTolerance},
        .postProcessing = {flat.minGapDuration, flat.exclusiveSegments},
        .exportSettings = {flat.embeddingExportPath}};
}

std::int64_t OfflineDiarizerConfig::samplesPerWindow() const {
    return platform::numbers::truncated(segmentation.windowDurationSeconds * segmentation.sampleRate)
        .value_or(0);
}

std::int64_t OfflineDiarizerConfig::samplesPerStep() const {
    const double step = segmentation.stepRatio * double(samplesPerWindow());
    return std::max<std::int64_t>(1, platform::numbers::truncated(step).value_or(1));
}

OfflineDiarizerConfig OfflineDiarizerConfig::withSpeakers(std::optional<int> min,
                                                          std::optional<int> max) const {
    OfflineDiarizerConfig copy = *this;
    copy.clustering.minSpeakers = min;
    copy.clustering.maxSpeakers = max;
    copy.clustering.numSpeakers.reset();
    return copy;
}

OfflineDiarizerConfig OfflineDiarizerConfig::withSpeakersExactly(int count) const {
    OfflineDiarizerConfig copy = withSpeakers({}, {});
    copy.clustering.numSpeakers = count;
    return copy;
}

void OfflineDiarizerConfig::validate() const {
    require(clustering.threshold > 0 && clustering.threshold <= 2,
            "clustering.threshold must be within (0, 2], got " + text(clustering.threshold));
    require(clustering.warmStartFa > 0 && clustering.warmStartFb > 0,
            "clustering warm-start Fa/Fb must be positive (Fa=" + text(clustering.warmStartFa) +
                ", Fb=" + text(clustering.warmStartFb) + ")");

    const double window = segmentation.windowDurationSeconds;
    require(window > 0, "segmentation.windowDurationSeconds must be positive, got " + text(window));
    // An hour is far longer than any model's window, and more would need absurd amounts of memory.
    require(window <= 3600, "segmentation.windowDurationSeconds must be at most 3600, got " + text(window));
    require(segmentation.sampleRate >= 1, "sampleRate must be positive");
    require(samplesPerWindow() >= 1,
            "segmentation.windowDurationSeconds must hold at least one sample, got " + text(window));
    require(segmentation.stepRatio > 0 && segmentation.stepRatio <= 1,
            "segmentation.stepRatio must be within (0, 1], got " + text(segmentation.stepRatio));
    require(segmentation.batchSize >= 1 && segmentation.batchSize <= 32,
            "segmentation.batchSize must be within 1...32 (the segmentation model's batch range), got " +
                text(segmentation.batchSize),
            Case::invalidBatchSize);

    require(embedding.batchSize >= 1, "embeddingBatchSize must be > 0", Case::invalidBatchSize);
    require(embedding.batchSize <= 32, "embeddingBatchSize must be <= 32 to fit PLDA batch limits",
            Case::invalidBatchSize);
    require(vbx.maxIterations >= 1, "maxVBxIterations must be > 0, got " + text(vbx.maxIterations));
    require(vbx.convergenceTolerance > 0, "convergenceTolerance must be positive");
    require(embedding.minSegmentDurationSeconds >= 0, "embedding.minSegmentDuration must be >= 0");
    require(postProcessing.minGapDurationSeconds >= 0, "minGapDuration must be >= 0");
    require(zeroVoteReembed.minDurationSeconds >= 0, "zeroVoteReembed.minDurationSeconds must be >= 0, got " +
                                                         text(zeroVoteReembed.minDurationSeconds));
    require(segmentation.minDurationOn >= 0, "segmentation.minDurationOn must be >= 0");
    require(segmentation.minDurationOff >= 0, "segmentation.minDurationOff must be >= 0");

    const float onset = segmentation.speechOnsetThreshold, offset = segmentation.speechOffsetThreshold;
    require(onset >= 0 && onset <= 1, "speechOnsetThreshold must be within [0, 1], got " + text(onset));
    require(offset >= 0 && offset <= onset,
            "speechOffsetThreshold must be within [0, speechOnsetThreshold], got " + text(offset));
}

} // namespace vantor
