#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vantor {

/// Everything that steers the offline diarizer. Each stage takes its own copy. The defaults are the settings
/// that the published models were tuned with.
struct OfflineDiarizerConfig {
    /// The sliding window that looks for speech.
    struct Segmentation {
        double windowDurationSeconds = 10;
        int sampleRate = 16000;
        double minDurationOn = 0;          ///< shorter segments are dropped, in seconds
        double minDurationOff = 0;         ///< shorter gaps within one speaker are closed, in seconds
        double stepRatio = 0.2;            ///< of the window, from one window to the next
        float speechOnsetThreshold = 0.5f; ///< for the diagnostic counts only
        float speechOffsetThreshold = 0.5f;
        int batchSize = 32; ///< windows a prediction, 1 to 32
        bool operator==(const Segmentation&) const = default;
    };

    /// A speaker's embedding may be taken over from the window before when the two masks are this similar
    /// (cosine); nothing: never.
    using EmbeddingSkipStrategy = std::optional<float>;

    struct Embedding {
        int batchSize = 32;         ///< 1 to 32
        bool excludeOverlap = true; ///< listen to a speaker only where nobody else speaks
        double minSegmentDurationSeconds = 1;
        EmbeddingSkipStrategy skipStrategy;
        bool operator==(const Embedding&) const = default;
    };

    struct Clustering {
        double threshold = 0.6; ///< between the first clusters' centroids, in (0, 2]
        double warmStartFa = 0.07;
        double warmStartFb = 0.8;
        std::optional<int> minSpeakers;
        std::optional<int> maxSpeakers;
        std::optional<int> numSpeakers;    ///< exactly so many
        bool constrainedAssignment = true; ///< the speakers of one window are different persons
        bool operator==(const Clustering&) const = default;
    };

    struct VBx {
        int maxIterations = 20;
        double convergenceTolerance = 1e-4;
        bool operator==(const VBx&) const = default;
    };

    struct PostProcessing {
        double minGapDurationSeconds = 0.1; ///< shorter gaps within one speaker are closed
        bool exclusiveSegments = false;     ///< one speaker at a time
        bool operator==(const PostProcessing&) const = default;
    };

    /// Stretches where somebody speaks whom no clustered speaker accounts for are embedded by themselves.
    struct ZeroVoteReembed {
        bool enabled = false;
        double minDurationSeconds = 0.4;
        bool operator==(const ZeroVoteReembed&) const = default;
    };

    struct Export {
        std::optional<std::string> embeddingsPath; ///< a JSON file with all embeddings
        bool operator==(const Export&) const = default;
    };

    Segmentation segmentation;
    Embedding embedding;
    Clustering clustering;
    VBx vbx;
    PostProcessing postProcessing;
    ZeroVoteReembed zeroVoteReembed;
    Export exportSettings;
    bool exposeChunkEmbeddings = false;

    std::int64_t samplesPerWindow() const;
    std::int64_t samplesPerStep() const;

    /// Copies with other speaker counts; what isn't given is no bound.
    OfflineDiarizerConfig withSpeakers(std::optional<int> min, std::optional<int> max) const;
    OfflineDiarizerConfig withSpeakersExactly(int count) const;

    /// Throws OfflineDiarizationError for the first setting that can't work. Corrects nothing.
    void validate() const;

    bool operator==(const OfflineDiarizerConfig&) const = default;
};

} // namespace vantor
