#pragma once

#include "VantorAudio/Speakers/Speaker.h"

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace vantor {

struct DiarizationResult;

/// Rules for assigning speech to a known speaker. Distances are cosine distances, durations are seconds.
struct AssignmentConfig {
    float maxDistanceForAssignment = 0.65f; ///< exclusive
    float maxDistanceForUpdate = 0.45f;     ///< inclusive; for speech that also updates the speaker
    float minSpeakerDuration = 4;           ///< for such an update, and for a new speaker
    float minSegmentDuration = 1;

    static constexpr AssignmentConfig macOS() { return {}; }
    static constexpr AssignmentConfig iOS() { return {0.55f, 0.45f, 4, 1}; }
    static constexpr AssignmentConfig current() { return macOS(); }
    bool operator==(const AssignmentConfig&) const = default;
};

struct AssignmentDecision {
    bool shouldAssign = false;
    bool shouldUpdate = false;
    float confidence = 0; ///< 1 - distance
    std::string reason;
    bool operator==(const AssignmentDecision&) const = default;
};

/// Calculations with speaker embeddings. Nothing here throws; invalid input is logged. Thread-safe.
namespace SpeakerUtilities {

/// Returns whether all values are finite and the length is above `minMagnitude`.
bool validateEmbedding(std::span<const float> embedding, float minMagnitude = 0.1f);
/// Returns 0 to 2, or infinity for embeddings that can't be compared.
float cosineDistance(std::span<const float> a, std::span<const float> b);
/// Returns the mean, scaled to length 1. Ignores embeddings that don't have the size of the first one.
std::optional<std::vector<float>> averageEmbeddings(std::span<const std::vector<float>> embeddings);
/// `alpha` is the weight of `current`.
std::optional<std::vector<float>> updateEmbedding(const std::vector<float>& current,
                                                  const std::vector<float>& newer, float alpha);
/// The same without checks: both must have the same size, and length 1.
std::vector<float> blend(std::vector<float> current, std::span<const float> newer, float alpha);

AssignmentDecision shouldAssignSpeaker(float distance, float duration, const AssignmentConfig& config);

struct ClosestSpeaker {
    std::optional<Speaker> speaker;
    float distance;
};
/// Returns the first of equally close speakers.
ClosestSpeaker findClosestSpeaker(std::span<const float> embedding, std::span<const Speaker> candidates);

struct SpeakerCreationParams {
    std::string id, name;
    float duration = 0;
    std::vector<float> embedding;
    platform::Date createdAt, updatedAt;
};
/// Either the values for a new speaker, or the reason why there can't be one.
struct SpeakerCreationResult {
    std::optional<SpeakerCreationParams> success;
    std::string reason;
};
/// The default name is "Speaker 7" for the id "7".
SpeakerCreationResult validateSpeakerCreation(const std::string& id, const std::optional<std::string>& name,
                                              float duration, const std::vector<float>& embedding,
                                              const AssignmentConfig& config);
std::optional<Speaker> createSpeaker(const std::string& id, const std::optional<std::string>& name,
                                     float duration, const std::vector<float>& embedding,
                                     const AssignmentConfig& config);

/// `shouldRecalculate`: the speaker's embedding should be set to the mean of the list.
struct RawEmbeddingAddition {
    std::vector<RawEmbedding> updated;
    bool shouldRecalculate = false;
};
/// Drops the first embedding if the list is full.
std::optional<RawEmbeddingAddition> addRawEmbedding(std::vector<RawEmbedding> embeddings,
                                                    const std::string& segmentId,
                                                    const std::vector<float>& embedding,
                                                    platform::Date timestamp,
                                                    std::size_t maxCapacity = Speaker::maxRawEmbeddings);
struct RawEmbeddingRemoval {
    std::vector<RawEmbedding> updated;
    std::optional<RawEmbedding> removed;
    bool shouldRecalculate = false;
};
RawEmbeddingRemoval removeRawEmbedding(std::vector<RawEmbedding> embeddings, const std::string& segmentId);
std::vector<std::vector<float>> embeddingsOf(std::span<const RawEmbedding> embeddings);

struct SpeakerUpdateResult {
    std::optional<std::vector<float>> updatedMainEmbedding; ///< nothing if the embeddings can't be blended
    std::vector<RawEmbedding> updatedRawEmbeddings;
    float updatedDuration = 0;
    bool shouldRecalculate = false;
};
/// Returns a speaker's values after another segment, or nothing if that is too short or unusable.
std::optional<SpeakerUpdateResult>
updateSpeakerWithSegment(const std::vector<float>& currentMainEmbedding,
                         const std::vector<RawEmbedding>& currentRawEmbeddings, float currentDuration,
                         float segmentDuration, const std::vector<float>& segmentEmbedding,
                         const std::string& segmentId, float alpha, float minSegmentDuration);

struct SpeakerMerge {
    std::vector<RawEmbedding> mergedRaw;
    float mergedDuration = 0;
    std::optional<std::vector<float>> newMainEmbedding;
};
SpeakerMerge mergeSpeakers(const std::vector<RawEmbedding>& speaker1Raw, float speaker1Duration,
                           const std::vector<RawEmbedding>& speaker2Raw, float speaker2Duration,
                           std::size_t maxCapacity = Speaker::maxRawEmbeddings);

struct CleanSpeechLimits {
    double minChunkCleanSpeech = 0; ///< seconds without other speakers
    double minTotalCleanSpeech = 0; ///< the same for all of a speaker's chunks
    float maxDistanceToMedoid = 2;  ///< chunks that are further from the most typical one are ignored
    double minConsensus = 0;        ///< the share of the clean speech that must remain then, 0 to 1
    std::int64_t minChunks = 1;
};
/// Returns one embedding per speaker, based only on speech without other speakers. The diarizer must have
/// kept the embeddings of its chunks. Omits speakers with too little speech left.
std::map<std::string, std::vector<float>> cleanEmbeddingsBySpeaker(const DiarizationResult& result,
                                                                   const CleanSpeechLimits& limits);

/// Start and end, in seconds.
using Interval = std::pair<double, double>;
using Intervals = std::vector<Interval>;
/// Sorts the intervals and joins those that touch.
Intervals merged(Intervals intervals);
/// Returns what remains of `from`. `taken` must be merged.
Intervals subtract(const Intervals& from, const Intervals& taken);
/// Returns the seconds that each list covers. Time that several lists cover is divided among them.
std::vector<float> sharedWeights(std::span<const Intervals> lists);

} // namespace SpeakerUtilities
} // namespace vantor
