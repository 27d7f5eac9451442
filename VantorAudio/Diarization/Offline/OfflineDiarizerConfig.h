#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vantor {

/// All settings of the offline diarizer. The diarizer keeps its own copy. The defaults, also available as
/// `community`, are those that the published models were tuned with.
struct OfflineDiarizerConfig {
    /// Settings for finding speech. A window slides over the recording, and the model analyses its content.
    struct Segmentation {
        double windowDurationSeconds = 10;
        int sampleRate = 16000;
        double minDurationOn = 0;           ///< shorter segments are dropped, in seconds
        double minDurationOff = 0;          ///< shorter gaps of one speaker are usually closed, in seconds
        double stepRatio = 0.2;             ///< step from one window to the next, relative to its length
        float speechOnsetThreshold = 0.5f;  ///< used only for statistics in the log
        float speechOffsetThreshold = 0.5f; ///< not used, but must not exceed the one above
        int batchSize = 32;                 ///< windows per prediction, 1 to 32
        static Segmentation community() { return {}; }
        bool operator==(const Segmentation&) const = default;
    };

    /// Whether to reuse an embedding for the next windows if the speaker with the same number talks in nearly
    /// the same frames there. The value is the required cosine similarity of the frames' weights, from 0 to
    /// 1. Without a value, nothing is reused.
    using EmbeddingSkipStrategy = std::optional<float>;

    /// Settings for the embeddings, which describe the speakers' voices.
    struct Embedding {
        int batchSize = 32;                   ///< windows per prediction, 1 to 32
        bool excludeOverlap = true;           ///< if possible, listen only while nobody else talks
        double minSegmentDurationSeconds = 1; ///< shorter turns are dropped
        EmbeddingSkipStrategy skipStrategy;
        static Embedding community() { return {}; }
        bool operator==(const Embedding&) const = default;
    };

    /// Settings for grouping the embeddings into speakers.
    struct Clustering {
        double threshold = 0.6;    ///< initial clusters up to this far apart are merged; in (0, 2]
        double warmStartFa = 0.07; ///< weight of the embeddings' evidence in the refinement
        double warmStartFb = 0.8;  ///< strength of the regularisation, which removes unnecessary speakers
        std::optional<int> minSpeakers;
        std::optional<int> maxSpeakers;
        std::optional<int> numSpeakers;    ///< exact number; overrides minimum and maximum
        bool constrainedAssignment = true; ///< usually treats the speakers of one window as different people
        static Clustering community() { return {}; }
        bool operator==(const Clustering&) const = default;
    };

    /// Settings of VBxClustering, which refines the groups step by step until hardly anything changes.
    struct VBx {
        int maxIterations = 20;
        double convergenceTolerance = 1e-4;
        static VBx community() { return {}; }
        bool operator==(const VBx&) const = default;
    };

    /// Settings for the resulting turns.
    struct PostProcessing {
        double minGapDurationSeconds = 0.1; ///< shorter gaps of one speaker are usually closed
        bool exclusiveSegments = false;     ///< cuts overlaps, so that only one speaker talks at a time
        static PostProcessing community() { return {}; }
        bool operator==(const PostProcessing&) const = default;
    };

    /// Whether to analyse a stretch again in which someone speaks, but no speaker was recognised.
    struct ZeroVoteReembed {
        bool enabled = false;
        double minDurationSeconds = 0.4;
        static ZeroVoteReembed disabled() { return {}; }
        bool operator==(const ZeroVoteReembed&) const = default;
    };

    struct Export {
        std::optional<std::string> embeddingsPath; ///< a JSON file with all embeddings
        static Export none() { return {}; }
        bool operator==(const Export&) const = default;
    };

    Segmentation segmentation;
    Embedding embedding;
    Clustering clustering;
    VBx vbx;
    PostProcessing postProcessing;
    ZeroVoteReembed zeroVoteReembed;
    Export exportSettings;
    bool exposeChunkEmbeddings = false; ///< whether results include `chunkEmbeddings`

    /// Most settings in one flat list. The others keep their defaults.
    struct Flat {
        double clusteringThreshold = Clustering{}.threshold;
        double Fa = Clustering{}.warmStartFa;
        double Fb = Clustering{}.warmStartFb;
        double windowDuration = Segmentation{}.windowDurationSeconds;
        int sampleRate = Segmentation{}.sampleRate;
        double segmentationStepRatio = Segmentation{}.stepRatio;
        int embeddingBatchSize = Embedding{}.batchSize;
        bool embeddingExcludeOverlap = Embedding{}.excludeOverlap;
        EmbeddingSkipStrategy embeddingSkipStrategy = {};
        double minSegmentDuration = Embedding{}.minSegmentDurationSeconds;
        double minGapDuration = PostProcessing{}.minGapDurationSeconds;
        bool exclusiveSegments = PostProcessing{}.exclusiveSegments;
        float speechOnsetThreshold = Segmentation{}.speechOnsetThreshold;
        float speechOffsetThreshold = Segmentation{}.speechOffsetThreshold;
        double segmentationMinDurationOn = Segmentation{}.minDurationOn;
        double segmentationMinDurationOff = Segmentation{}.minDurationOff;
        int maxVBxIterations = VBx{}.maxIterations;
        double convergenceTolerance = VBx{}.convergenceTolerance;
        std::optional<std::string> embeddingExportPath = {};
    };
    static OfflineDiarizerConfig flat(const Flat& flat);

    // Accessors for the settings in Flat, with the same names.
#define VANTOR_ALIAS(name, setting)                                                                          \
    auto& name() { return setting; }                                                                         \
    const auto& name() const { return setting; }
    VANTOR_ALIAS(clusteringThreshold, clustering.threshold)
    VANTOR_ALIAS(Fa, clustering.warmStartFa)
    VANTOR_ALIAS(Fb, clustering.warmStartFb)
    VANTOR_ALIAS(windowDuration, segmentation.windowDurationSeconds)
    VANTOR_ALIAS(sampleRate, segmentation.sampleRate)
    VANTOR_ALIAS(segmentationStepRatio, segmentation.stepRatio)
    VANTOR_ALIAS(segmentationMinDurationOn, segmentation.minDurationOn)
    VANTOR_ALIAS(segmentationMinDurationOff, segmentation.minDurationOff)
    VANTOR_ALIAS(speechOnsetThreshold, segmentation.speechOnsetThreshold)
    VANTOR_ALIAS(speechOffsetThreshold, segmentation.speechOffsetThreshold)
    VANTOR_ALIAS(embeddingBatchSize, embedding.batchSize)
    VANTOR_ALIAS(embeddingExcludeOverlap, embedding.excludeOverlap)
    VANTOR_ALIAS(embeddingSkipStrategy, embedding.skipStrategy)
    VANTOR_ALIAS(minSegmentDuration, embedding.minSegmentDurationSeconds)
    VANTOR_ALIAS(maxVBxIterations, vbx.maxIterations)
    VANTOR_ALIAS(convergenceTolerance, vbx.convergenceTolerance)
    VANTOR_ALIAS(minGapDuration, postProcessing.minGapDurationSeconds)
    VANTOR_ALIAS(exclusiveSegments, postProcessing.exclusiveSegments)
    VANTOR_ALIAS(embeddingExportPath, exportSettings.embeddingsPath)
#undef VANTOR_ALIAS

    std::int64_t samplesPerWindow() const;
    std::int64_t samplesPerStep() const;

    /// Return copies with other speaker counts; an empty `min` or `max` means no bound.
    OfflineDiarizerConfig withSpeakers(std::optional<int> min, std::optional<int> max) const;
    OfflineDiarizerConfig withSpeakersExactly(int count) const;

    /// Throws OfflineDiarizationError for the first invalid setting.
    void validate() const;

    bool operator==(const OfflineDiarizerConfig&) const = default;
};

} // namespace vantor
