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

/// One turn of one speaker. Times are seconds from the start of the recording.
struct TimedSpeakerSegment {
    TimedSpeakerSegment(std::string speakerId, std::vector<float> embedding, float startTimeSeconds,
                        float endTimeSeconds, float qualityScore);

    float durationSeconds() const { return endTimeSeconds - startTimeSeconds; }

    std::string id; ///< a new UUID for each segment
    std::string speakerId;
    std::vector<float> embedding;
    float startTimeSeconds;
    float endTimeSeconds;
    float qualityScore;
};

/// The voice of one speaker in one window.
struct ChunkEmbedding {
    std::string speakerId;
    std::int64_t chunkIndex = 0;   ///< index of the window
    std::int64_t speakerIndex = 0; ///< index of the speaker within the window
    double startTimeSeconds = 0;
    double endTimeSeconds = 0;
    std::vector<float> embedding256;
    std::vector<double> rho128; ///< empty if the diarizer doesn't compute it

    /// Throws platform::JsonError unless every field is there.
    static ChunkEmbedding fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const ChunkEmbedding&) const = default;
};

/// How long each stage of a run took.
struct PipelineTimings {
    PipelineTimings(double modelCompilationSeconds, double audioLoadingSeconds, double segmentationSeconds,
                    double embeddingExtractionSeconds, double speakerClusteringSeconds,
                    double postProcessingSeconds);

    /// Returns each stage's percentage of the total time, by name; empty if that is 0.
    std::map<std::string, double> stagePercentages() const;
    /// Returns the slowest stage, or the first of several equally slow ones.
    std::string bottleneckStage() const;

    /// Reads the totals instead of adding them up. Throws platform::JsonError unless every field is there.
    static PipelineTimings fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const PipelineTimings&) const = default;

    double modelCompilationSeconds;
    double audioLoadingSeconds;
    double segmentationSeconds;
    double embeddingExtractionSeconds;
    double speakerClusteringSeconds;
    double postProcessingSeconds;
    double totalInferenceSeconds;
    double totalProcessingSeconds;
};

/// What a diarizer found in a recording.
struct DiarizationResult {
    std::vector<TimedSpeakerSegment> segments;
    std::optional<std::map<std::string, std::vector<float>>> speakerDatabase; ///< one embedding per speaker
    std::optional<std::vector<ChunkEmbedding>> chunkEmbeddings;
    std::optional<PipelineTimings> timings;
};

} // namespace vantor
