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

    std::string id; ///< a fresh UUID for each segment made
    std::string speakerId;
    std::vector<float> embedding;
    float startTimeSeconds;
    float endTimeSeconds;
    float qualityScore;
};

/// What one of a window's speakers sounded like.
struct ChunkEmbedding {
    std::string speakerId;
    std::int64_t chunkIndex = 0;   ///< the window
    std::int64_t speakerIndex = 0; ///< the speaker's place in the window
    double startTimeSeconds = 0;
    double endTimeSeconds = 0;
    std::vector<float> embedding256;
    std::vector<double> rho128; ///< empty where the diarizer has none

    /// Throws platform::JsonError unless every field is there.
    static ChunkEmbedding fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const ChunkEmbedding&) const = default;
};

/// Seconds that each stage of a run took.
struct PipelineTimings {
    PipelineTimings(double modelCompilationSeconds, double audioLoadingSeconds, double segmentationSeconds,
                    double embeddingExtractionSeconds, double speakerClusteringSeconds,
                    double postProcessingSeconds);

    /// Per cent of the whole by stage name; empty when nothing took any time.
    std::map<std::string, double> stagePercentages() const;
    /// The slowest stage; the earlier of equal ones.
    std::string bottleneckStage() const;

    /// Totals stay as they were stored. Throws platform::JsonError unless every field is there.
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
    std::optional<std::map<std::string, std::vector<float>>> speakerDatabase; ///< one embedding a speaker
    std::optional<std::vector<ChunkEmbedding>> chunkEmbeddings;
    std::optional<PipelineTimings> timings;
};

} // namespace vantor
