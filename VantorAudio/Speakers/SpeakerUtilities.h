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

    // Settings for computers, for phones, and for this program.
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
/// Returns the mean, scaled to unit length, or nothing without embeddings. Ignores embeddings that don't have
/// the size of the first one.
std::optional<std::vector<float>> averageEmbeddings(std::span<const std::vector<float>> embeddings);
/// Returns the weighted mean of both embeddings, scaled to unit length. `alpha` is the weight of `current`,
/// from 0 to 1. Returns nothing if the sizes differ or `newer` is invalid.
std::optional<std::vector<float>> updateEmbedding(const std::vector<float>& current,
                                                  const std::vector<float>& newer, float alpha);
/// Like `updateEmbedding`, but without checks. Both embeddings must have the same size and unit length.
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
/// Checks whether this speech is enough for a new speaker. The default name is "Speaker 7" for the id "7".
SpeakerCreationResult validateSpeakerCreation(const std::string& id, const std::optional<std::string>& name,
                                              float duration, const std::vector<float>& embedding,
                                              const AssignmentConfig& config);
std::optional<Speaker> createSpeaker(const std::string& id, const std::optional<std::string>& name,
                                     float duration, const std::vector<float>& embedding,
                                     const AssignmentConfig& config);

/// A speaker's raw embeddings after a change.
struct RawEmbeddingAddition {
    std::vector<RawEmbedding> updated;
    bool shouldRecalculate = false; ///< the caller should set the current embedding to the mean of `updated`
};
/// Adds an embedding, and drops the first one if the list is full. Returns nothing for an invalid embedding.
std::optional<RawEmbeddingAddition> addRawEmbedding(std::vector<RawEmbedding> embeddings,
                                                    const std::string& segmentId,
                                                    const std::vector<float>& embedding,
                                                    platform::Date timestamp,
                                                    std::size_t maxCapacity = Speaker::maxRawEmbeddings);
struct RawEmbeddingRemoval {
    std::vector<RawEmbedding> updated;
    std::optional<RawEmbedding> removed;
    bool shouldRecalculate = false; ///< the caller should set the current embedding to the mean of `updated`
};
RawEmbeddingRemoval removeRawEmbedding(std::vector<RawEmbedding> embeddings, const std::string& segmentId);
std::vector<std::vector<float>> embeddingsOf(std::span<const RawEmbedding> embeddings);

struct SpeakerUpdateResult {
    std::optional<std::vector<float>> updatedMainEmbedding; ///< nothing if the embeddings can't be blended
    std::vector<RawEmbedding> updatedRawEmbeddings;
    float updatedDuration = 0;
    /// The caller should use the mean of `updatedRawEmbeddings` instead of `updatedMainEmbedding`.
    bool shouldRecalculate = false;
};
/// Returns a speaker's values after another segment of speech. `alpha` is the weight of the current main
/// embedding, from 0 to 1. Returns nothing if the segment is too short or its embedding is invalid.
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

/// How much clean speech is needed for an embedding. Speech is clean while nobody else talks. A chunk counts
/// only if its voice is similar to the one in the speaker's most typical chunk, the medoid.
struct CleanSpeechLimits {
    double minChunkCleanSpeech = 0; ///< seconds that a chunk needs
    double minTotalCleanSpeech = 0; ///< seconds that a speaker's similar chunks need together
    float maxDistanceToMedoid = 2;  ///< cosine distance up to which chunks are similar; 2 for all chunks
    double minConsensus = 0;        ///< fraction of the speaker's clean speech that must be in similar chunks
    std::int64_t minChunks = 1;     ///< number of similar chunks that a speaker needs
};
/// Returns one embedding per speaker: the mean over their chunks, weighted by clean speech. Omits speakers
/// with too little of it. The diarizer needs the setting `exposeChunkEmbeddings`.
std::map<std::string, std::vector<float>> cleanEmbeddingsBySpeaker(const DiarizationResult& result,
                                                                   const CleanSpeechLimits& limits);

/// Start and end, in seconds.
using Interval = std::pair<double, double>;
using Intervals = std::vector<Interval>;
/// Sorts the intervals, and joins those that touch or overlap.
Intervals merged(Intervals intervals);
/// Returns the parts of `from` that `taken` doesn't cover. `taken` must be sorted, as by `merged`.
Intervals subtract(const Intervals& from, const Intervals& taken);
/// Returns the weight of each list: the seconds that it covers. Time that several lists cover is divided
/// equally among them.
std::vector<float> sharedWeights(std::span<const Intervals> lists);

} // namespace SpeakerUtilities
} // namespace vantor
