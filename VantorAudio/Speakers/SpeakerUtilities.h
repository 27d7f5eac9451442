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

/// Rules for assigning speech to a known speaker. Durations are in seconds. Distances are cosine distances
/// between embeddings, from 0 for the same voice to 2.
struct AssignmentConfig {
    float maxDistanceForAssignment = 0.65f; ///< speech below this distance belongs to the speaker
    float maxDistanceForUpdate = 0.45f;     ///< speech up to this distance also updates the speaker
    float minSpeakerDuration = 4;           ///< shorter speech neither updates nor creates a speaker
    float minSegmentDuration = 1;           ///< shorter speech is assigned only if its distance is below 0.2

    static constexpr AssignmentConfig macOS() { return {}; }
    static constexpr AssignmentConfig iOS() { return {0.55f, 0.45f, 4, 1}; }
    static constexpr AssignmentConfig current() { return macOS(); }
    bool operator==(const AssignmentConfig&) const = default;
};

/// Whether some speech belongs to a speaker, and whether it should also update the speaker's embedding.
struct AssignmentDecision {
    bool shouldAssign = false;
    bool shouldUpdate = false;
    float confidence = 0; ///< 1 - distance
    std::string reason;
    bool operator==(const AssignmentDecision&) const = default;
};

/// Calculations with speaker embeddings. Nothing here throws; most invalid input is logged. Thread-safe.
namespace SpeakerUtilities {

/// Returns whether an embedding has only finite values, and a norm above `minMagnitude`.
bool validateEmbedding(std::span<const float> embedding, float minMagnitude = 0.1f);
/// Returns 0 for the same direction, up to 2 for opposite ones, and infinity if they can't be compared.
float cosineDistance(std::span<const float> a, std::span<const float> b);
/// Returns the mean, scaled to length 1, or nothing without embeddings. Ignores embeddings that don't have
/// the size of the first one.
std::optional<std::vector<float>> averageEmbeddings(std::span<const std::vector<float>> embeddings);
/// Returns the weighted mean of both embeddings, scaled to length 1. `alpha` is the weight of `current`, from
/// 0 to 1. Returns nothing if the sizes differ or `newer` is invalid.
std::optional<std::vector<float>> updateEmbedding(const std::vector<float>& current,
                                                  const std::vector<float>& newer, float alpha);
/// Like `updateEmbedding`, but without checks. Both embeddings must have the same size and be scaled to
/// length 1.
std::vector<float> blend(std::vector<float> current, std::span<const float> newer, float alpha);

AssignmentDecision shouldAssignSpeaker(float distance, float duration, const AssignmentConfig& config);

struct ClosestSpeaker {
    std::optional<Speaker> speaker;
    float distance;
};
/// Returns the closest candidate and its distance, which is infinite if there is none.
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

/// A speaker's raw embeddings after a change. If `shouldRecalculate` is true, the speaker's current embedding
/// should be set to their mean.
struct RawEmbeddingAddition {
    std::vector<RawEmbedding> updated;
    bool shouldRecalculate = false;
};
/// Adds an embedding, and drops the first one if the list is full. Returns nothing if the embedding is
/// invalid.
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
/// Returns a speaker's values after another segment of speech. Returns nothing if the segment is too short or
/// its embedding is invalid.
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

/// How much clean speech is needed for an embedding. Speech is clean while nobody else talks.
struct CleanSpeechLimits {
    double minChunkCleanSpeech = 0; ///< seconds that a chunk needs
    double minTotalCleanSpeech = 0; ///< seconds that a speaker's remaining chunks need together
    float maxDistanceToMedoid = 2;  ///< chunks further from the medoid (the most typical one) are ignored
    double minConsensus = 0;        ///< fraction of the clean speech that must be left, 0 to 1
    std::int64_t minChunks = 1;     ///< number of chunks that must be left
};
/// Returns one embedding per speaker: the mean over their chunks, weighted by clean speech. Omits speakers
/// with too little of it. The diarizer must have been told to keep the embeddings of its chunks
/// (`exposeChunkEmbeddings`).
std::map<std::string, std::vector<float>> cleanEmbeddingsBySpeaker(const DiarizationResult& result,
                                                                   const CleanSpeechLimits& limits);

/// Start and end, in seconds.
using Interval = std::pair<double, double>;
using Intervals = std::vector<Interval>;
/// Sorts the intervals, and joins those that touch or overlap.
Intervals merged(Intervals intervals);
/// Returns the parts of `from` that `taken` doesn't cover. `taken` must be sorted, as by `merged`.
Intervals subtract(const Intervals& from, const Intervals& taken);
/// Returns the seconds that each list covers. Time that several lists cover is divided equally among them.
std::vector<float> sharedWeights(std::span<const Intervals> lists);

} // namespace SpeakerUtilities
} // namespace vantor
