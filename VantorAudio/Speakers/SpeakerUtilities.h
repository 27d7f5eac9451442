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

/// When speech belongs to a known speaker. Distances are cosine distances, durations seconds.
struct AssignmentConfig {
    float maxDistanceForAssignment = 0.65f; ///< below
    float maxDistanceForUpdate = 0.45f;     ///< up to this the speech also shapes the speaker's profile
    float minSpeakerDuration = 4;           ///< for that, and for a new speaker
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

/// Arithmetic on speaker embeddings. Nothing here throws; what doesn't fit is said in the log. Any thread.
namespace SpeakerUtilities {

/// Finite, and longer than `minMagnitude`.
bool validateEmbedding(std::span<const float> embedding, float minMagnitude = 0.1f);
/// 0 to 2; infinite for embeddings that can't be compared.
float cosineDistance(std::span<const float> a, std::span<const float> b);
/// The mean direction of those that are as long as the first one.
std::optional<std::vector<float>> averageEmbeddings(std::span<const std::vector<float>> embeddings);
/// `alpha` is the weight of the current one.
std::optional<std::vector<float>> updateEmbedding(const std::vector<float>& current,
                                                  const std::vector<float>& newer, float alpha);
/// The same without a look at the two, which are as long as each other and of length 1.
std::vector<float> blend(std::vector<float> current, std::span<const float> newer, float alpha);

AssignmentDecision shouldAssignSpeaker(float distance, float duration, const AssignmentConfig& config);

struct ClosestSpeaker {
    std::optional<Speaker> speaker;
    float distance;
};
/// The first of equally close ones.
ClosestSpeaker findClosestSpeaker(std::span<const float> embedding, std::span<const Speaker> candidates);

struct SpeakerCreationParams {
    std::string id, name;
    float duration = 0;
    std::vector<float> embedding;
    platform::Date createdAt, updatedAt;
};
/// Either what to make a speaker of, or why not.
struct SpeakerCreationResult {
    std::optional<SpeakerCreationParams> success;
    std::string reason;
};
/// Without a name it is "Speaker 7".
SpeakerCreationResult validateSpeakerCreation(const std::string& id, const std::optional<std::string>& name,
                                              float duration, const std::vector<float>& embedding,
                                              const AssignmentConfig& config);
std::optional<Speaker> createSpeaker(const std::string& id, const std::optional<std::string>& name,
                                     float duration, const std::vector<float>& embedding,
                                     const AssignmentConfig& config);

/// `shouldRecalculate`: the mean of the list has changed.
struct RawEmbeddingAddition {
    std::vector<RawEmbedding> updated;
    bool shouldRecalculate = false;
};
/// Drops the first one of a full list.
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
    std::optional<std::vector<float>> updatedMainEmbedding; ///< nothing when the two can't be blended
    std::vector<RawEmbedding> updatedRawEmbeddings;
    float updatedDuration = 0;
    bool shouldRecalculate = false;
};
/// A profile's values after one more segment; nothing when that is too short or no use.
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
    double minChunkCleanSpeech = 0; ///< seconds in which nobody else speaks
    double minTotalCleanSpeech = 0; ///< the same for all of a speaker's chunks
    float maxDistanceToMedoid = 2;  ///< chunks further from the most typical one are left out
    double minConsensus = 0;        ///< the part of the clean speech that must be left then, 0 to 1
    std::int64_t minChunks = 1;
};
/// One embedding a speaker, made only of speech in which nobody else talks. The diarizer must have kept its
/// chunks' embeddings. Speakers of whom too little is left are missing.
std::map<std::string, std::vector<float>> cleanEmbeddingsBySpeaker(const DiarizationResult& result,
                                                                   const CleanSpeechLimits& limits);

/// Start and end, in seconds.
using Interval = std::pair<double, double>;
using Intervals = std::vector<Interval>;
/// Sorted, and those that touch as one.
Intervals merged(Intervals intervals);
/// What is left of `from`; `taken` is merged.
Intervals subtract(const Intervals& from, const Intervals& taken);
/// The time that each list covers; what several cover is shared among them.
std::vector<float> sharedWeights(std::span<const Intervals> lists);

} // namespace SpeakerUtilities
} // namespace vantor
