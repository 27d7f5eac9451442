#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <string>

namespace vantor {

/// Settings of the online diarizer, which works chunk by chunk. Durations are in seconds.
/// `minEmbeddingUpdateDuration`, `minSilenceGap` and `numClusters` are kept for callers that set them, but
/// have no effect.
struct DiarizerConfig {
    /// Cosine distance, from 0 to 2, beyond which two voices belong to different speakers. This is a rough
    /// value: a voice is assigned to a speaker up to 1.2 times this distance. It also updates the speaker's
    /// embedding, but only up to 0.8 times this distance, so that doubtful speech doesn't distort it.
    float clusteringThreshold = 0.7f;
    float minSpeechDuration = 1; ///< shortest turn, and shortest speech of a new speaker
    float minEmbeddingUpdateDuration = 2;
    float minSilenceGap = 0.5f;
    int numClusters = -1;            ///< expected number of speakers; -1 if unknown
    float minActiveFramesCount = 10; ///< speakers must talk alone in at least this many frames of a chunk
    bool debugMode = false;          ///< results also have a `speakerDatabase` and `timings`
    float chunkDuration = 10;
    float chunkOverlap = 0;
    bool exposeChunkEmbeddings = false;
    bool operator==(const DiarizerConfig&) const = default;
};

/// The files of the online diarizer's two models.
struct ModelPaths {
    platform::Path segmentationPath;
    platform::Path embeddingPath;
};

/// Thrown by the online diarizer and its models.
class DiarizerError : public platform::Error {
public:
    enum class Case {
        processingFailed, ///< the only case with a message
        notInitialized,
        modelDownloadFailed,
        modelCompilationFailed,
        embeddingExtractionFailed,
        invalidAudioData,
        memoryAllocationFailed,
        invalidArrayBounds,
    };

    explicit DiarizerError(Case kind, const std::string& message = "");

    Case kind;
};

} // namespace vantor
