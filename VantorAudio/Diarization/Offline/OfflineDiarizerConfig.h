#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vantor {

/// All settings of the offline diarizer. The diarizer keeps its own copy. The defaults are those that the
/// published ("community") models were tuned with.
struct OfflineDiarizerConfig {
    /// Settings for finding speech. A window slides over the recording, and the model analyses what is in the
    /// window at each step. This is called a chunk.
    struct Segmentation {
        double windowDurationSeconds = 10;
        int sampleRate = 16000;
        double minDurationOn = 0;  ///< shorter segments are dropped, in seconds
        double minDurationOff = 0; ///< like PostProcessing::minGapDurationSeconds; the greater one counts
        double stepRatio = 0.2;    ///< step from one window to the next, relative to its length
        float speechOnsetThreshold = 0.5f;  ///< used only for statistics in the log
        float speechOffsetThreshold = 0.5f; ///< has no effect, but must not exceed the onset threshold
        int batchSize = 32;                 ///< chunks per prediction, 1 to 32
        static Segmentation community() { return {}; } ///< the defaults, for the "community" models
        bool operator==(const Segmentation&) const = default;
    };

    /// Whether to save time by guessing some embeddings. Each chunk has its own numbers for speakers. But if
    /// the speakers with the same number in two chunks talk in nearly the same frames, they are taken for one
    /// person, and share an embedding. The value tells how similar the frames must be, from 0 for any frames
    /// to 1 for the same ones. Without a value, all embeddings are computed.
    using EmbeddingSkipStrategy = std::optional<float>;

    /// Settings for the embeddings, which describe the speakers' voices.
    struct Embedding {
        int batchSize = 32;                   ///< chunks per prediction, 1 to 32
        bool excludeOverlap = true;           ///< if possible, listen only while nobody else talks
        double minSegmentDurationSeconds = 1; ///< shorter turns are dropped
        EmbeddingSkipStrategy skipStrategy;
        static Embedding community() { return {}; } ///< the defaults, for the "community" models
        bool operator==(const Embedding&) const = default;
    };

    /// Settings for grouping the embeddings into speakers.
    struct Clustering {
        /// To form the initial clusters, groups of embeddings up to this far apart are merged; in (0, 2].
        double threshold = 0.6;
        /// The parameters Fa and Fb of VBxClustering: the weight of the embeddings' evidence, and the
        /// strength of the regularisation, which removes unnecessary speakers. "Warm start" means that this
        /// clustering begins with the initial clusters.
        double warmStartFa = 0.07, warmStartFb = 0.8;
        std::optional<int> minSpeakers;
        std::optional<int> maxSpeakers;
        std::optional<int> numSpeakers; ///< exact number; overrides minimum and maximum
        /// Whether voices that are told apart in a chunk also count as different people in the result. Has no
        /// effect if minimum, maximum or exact number change the speaker count.
        bool constrainedAssignment = true;
        static Clustering community() { return {}; } ///< the defaults, for the "community" models
        bool operator==(const Clustering&) const = default;
    };

    /// Settings of VBxClustering, which refines the groups step by step until hardly anything changes.
    struct VBx {
        int maxIterations = 20;
        double convergenceTolerance = 1e-4;
        static VBx community() { return {}; } ///< the defaults, for the "community" models
        bool operator==(const VBx&) const = default;
    };

    /// Settings for the resulting turns.
    struct PostProcessing {
        /// Shorter gaps between two turns of one speaker are closed, unless another turn starts in between.
        double minGapDurationSeconds = 0.1;
        bool exclusiveSegments = false; ///< cuts overlaps, so that only one speaker talks at a time
        static PostProcessing community() { return {}; } ///< the defaults, for the "community" models
        bool operator==(const PostProcessing&) const = default;
    };

    /// Settings for stretches of speech with no "votes": none of the overlapping chunks has recognised a
    /// speaker. If enabled, such a stretch is embedded again on its own, and gets the speaker with the most
    /// similar voice. Otherwise, the speaker is guessed.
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
    ZeroVoteReembed zeroVoteReembed = {}; ///< for speech whose speaker isn't recognised
    Export exportSettings;
    bool exposeChunkEmbeddings = false; ///< whether results include `chunkEmbeddings`

    /// Most of the settings above in one flat list. The others keep their defaults.
    struct FlatSettings {
        double clusteringThreshold = Clustering{}.threshold;
        double Fa = Clustering{}.warmStartFa; ///< weight of the embeddings' evidence
        double Fb = Clustering{}.warmStartFb; ///< strength of the regularisation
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
    static OfflineDiarizerConfig fromFlat(const FlatSettings& flat);

    // These functions access the nested settings by their names in FlatSettings. Clustering explains `Fa` and
    // `Fb`.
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
