#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace platform {
class Json;
}

namespace vantor {

/// One turn of one speaker. Times are seconds from the start of the recording. The embedding is a list of
/// numbers that describes the speaker's voice: similar voices have similar embeddings.
struct TimedSpeakerSegment {
    TimedSpeakerSegment(std::string speakerId, std::vector<float> embedding, float startTimeSeconds,
                        float endTimeSeconds, float qualityScore);

    float durationSeconds() const { return endTimeSeconds - startTimeSeconds; }

    std::string id; ///< a new UUID for each segment
    std::string speakerId;
    std::vector<float> embedding;
    float startTimeSeconds;
    float endTimeSeconds;
    float qualityScore; ///< the higher, the more certain
};

/// The embedding of one speaker in one chunk: a few seconds of audio that the diarizer analyses at once.
struct ChunkEmbedding {
    std::string speakerId; ///< the special value "S-1" stands for no speaker
    std::int64_t chunkIndex = 0;
    std::int64_t speakerIndex = 0; ///< index of the speaker within the chunk
    double startTimeSeconds = 0;
    double endTimeSeconds = 0;
    std::vector<float> embedding256;
    std::vector<double> rho128; ///< features that PLDATransform makes of `embedding256`; may be empty

    /// Throws platform::JsonError if a field is missing or has the wrong type.
    static ChunkEmbedding fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const ChunkEmbedding&) const = default;
};

/// How long each stage of a run took. Stages can overlap, so the totals may exceed the real duration.
struct PipelineTimings {
    PipelineTimings(double modelCompilationSeconds, double audioLoadingSeconds, double segmentationSeconds,
                    double embeddingExtractionSeconds, double speakerClusteringSeconds,
                    double postProcessingSeconds);

    /// Returns each stage's percentage of the total time, by the stage's name. Empty if the total is 0.
    std::map<std::string, double> stagePercentages() const;
    /// Returns the slowest stage, or the first of several equally slow ones.
    std::string bottleneckStage() const;

    /// Reads all fields, including the totals. Throws platform::JsonError if one is missing.
    static PipelineTimings fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const PipelineTimings&) const = default;

    double modelCompilationSeconds;
    double audioLoadingSeconds;
    double segmentationSeconds;
    double embeddingExtractionSeconds;
    double speakerClusteringSeconds;
    double postProcessingSeconds;
    double totalInferenceSeconds;  ///< segmentation, embedding extraction and speaker clustering
    double totalProcessingSeconds; ///< all stages
};

/// What a diarizer found in a recording. The optional parts depend on the diarizer and its settings.
struct DiarizationResult {
    std::vector<TimedSpeakerSegment> segments;
    std::optional<std::map<std::string, std::vector<float>>> speakerDatabase; ///< one embedding per speaker
    std::optional<std::vector<ChunkEmbedding>> chunkEmbeddings;
    std::optional<PipelineTimings> timings;
};

} // namespace vantor
