#include "VantorAudio/Speakers/SpeakerUtilities.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/VDSPOperations.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace vantor::SpeakerUtilities {

using platform::Date;
using VDSPOperations::l2Normalize;

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();

const AppLogger& logger() {
    static const AppLogger instance("SpeakerUtilities");
    return instance;
}

std::string text(float value) { return platform::numbers::toText(value, /*keepsPointZero=*/true); }

} // namespace

bool validateEmbedding(std::span<const float> embedding, float minMagnitude) {
    if (embedding.empty()) {
        logger().error("Empty embedding");
        return false;
    }
    const float magnitude = std::sqrt(platform::dotProduct(embedding, embedding));
    if (!(magnitude > minMagnitude)) {
        logger().warning("Low magnitude embedding: " + text(magnitude));
        return false;
    }
    if (!std::all_of(embedding.begin(), embedding.end(), [](float x) { return std::isfinite(x); })) {
        logger().error("Embedding contains NaN or Inf");
        return false;
    }
    return true;
}

float cosineDistance(std::span<const float> a, std::span<const float> b) {
    if (a.empty() || a.size() != b.size()) {
        logger().error(fmt::format("Invalid embeddings: a.count={}, b.count={}", a.size(), b.size()));
        return infinity;
    }
    const float squaredA = platform::dotProduct(a, a), squaredB = platform::dotProduct(b, b);
    if (!(squaredA > 0) || !(squaredB > 0)) {
        logger().warning("Zero magnitude embedding detected");
        return infinity;
    }
    float similarity = platform::dotProduct(a, b);
    // Embeddings of unit length needn't be scaled.
    if (std::abs(squaredA - 1) > 0.001f || std::abs(squaredB - 1) > 0.001f)
        similarity /= std::sqrt(squaredA) * std::sqrt(squaredB);
    return 1 - std::clamp(similarity, -1.0f, 1.0f);
}

std::optional<std::vector<float>> averageEmbeddings(std::span<const std::vector<float>> embeddings) {
    if (embeddings.empty() || embeddings[0].empty()) return std::nullopt;
    std::vector<float> mean(embeddings[0].size());
    float count = 0;
    for (const auto& embedding : embeddings)
        if (embedding.size() == mean.size()) {
            platform::addScaled(mean, 1, embedding);
            ++count;
        }
    platform::scale(mean, 1 / count);
    return l2Normalize(std::move(mean));
}

std::vector<float> blend(std::vector<float> current, std::span<const float> newer, float alpha) {
    platform::scale(current, alpha);
    platform::addScaled(current, 1 - alpha, newer);
    return l2Normalize(std::move(current));
}

std::optional<std::vector<float>> updateEmbedding(const std::vector<float>& current,
                                                  const std::vector<float>& newer, float alpha) {
    if (current.empty() || current.size() != newer.size() || !validateEmbedding(newer)) {
        logger().error("Invalid embeddings for update");
        return std::nullopt;
    }
    return blend(l2Normalize(current), l2Normalize(newer), alpha);
}

AssignmentDecision shouldAssignSpeaker(float distance, float duration, const AssignmentConfig& config) {
    constexpr float veryClose = 0.2f;
    const float confidence = 1 - distance;
    const bool isLongEnoughToUpdate = duration >= config.minSpeakerDuration;
    if (distance < veryClose)
        return {/*shouldAssign=*/true, /*shouldUpdate=*/isLongEnoughToUpdate, confidence,
                "Very high confidence match"};
    if (!(distance < config.maxDistanceForAssignment))
        return {.confidence = confidence, .reason = "Distance too far"};
    if (duration < config.minSegmentDuration)
        return {.confidence = confidence, .reason = "Duration too short"};
    const bool shouldUpdate = isLongEnoughToUpdate && distance <= config.maxDistanceForUpdate;
    return {/*shouldAssign=*/true, shouldUpdate, confidence, "Sufficient confidence and duration"};
}

ClosestSpeaker findClosestSpeaker(std::span<const float> embedding, std::span<const Speaker> candidates) {
    const Speaker* closest = nullptr;
    float least = infinity;
    for (const Speaker& candidate : candidates)
        if (const float distance = cosineDistance(embedding, candidate.currentEmbedding); distance < least) {
            closest = &candidate;
            least = distance;
        }
    return {closest ? std::optional(*closest) : std::nullopt, least};
}

SpeakerCreationResult validateSpeakerCreation(const std::string& id, const std::optional<std::string>& name,
                                              float duration, const std::vector<float>& embedding,
                                              const AssignmentConfig& config) {
    if (duration < config.minSpeakerDuration)
        return {{}, "Duration " + text(duration) + " < minimum " + text(config.minSpeakerDuration)};
    if (!validateEmbedding(embedding)) return {{}, "Invalid embedding: failed quality checks"};
    const Date now = Date::now();
    return {
        SpeakerCreationParams{id, name ? *name : "Speaker " + id, duration, l2Normalize(embedding), now, now},
        ""};
}

std::optional<Speaker> createSpeaker(const std::string& id, const std::optional<std::string>& name,
                                     float duration, const std::vector<float>& embedding,
                                     const AssignmentConfig& config) {
    const auto [speaker, reason] = validateSpeakerCreation(id, name, duration, embedding, config);
    if (!speaker) {
        logger().error("Failed to create speaker: " + reason);
        return std::nullopt;
    }
    return Speaker(speaker->id, speaker->name, speaker->embedding, speaker->duration, speaker->createdAt,
                   speaker->updatedAt);
}

std::optional<RawEmbeddingAddition> addRawEmbedding(std::vector<RawEmbedding> embeddings,
                                                    const std::string& segmentId,
                                                    const std::vector<float>& embedding, Date timestamp,
                                                    std::size_t maxCapacity) {
    if (!validateEmbedding(embedding)) {
        logger().warning("Invalid embedding for segment " + segmentId);
        return std::nullopt;
    }
    if (!embeddings.empty() && embeddings.size() >= maxCapacity) embeddings.erase(embeddings.begin());
    embeddings.emplace_back(segmentId, embedding, timestamp);
    // The mean of one or two embeddings is less reliable than the speaker's current embedding.
    const bool shouldRecalculate = embeddings.size() > 2;
    return RawEmbeddingAddition{std::move(embeddings), shouldRecalculate};
}

RawEmbeddingRemoval removeRawEmbedding(std::vector<RawEmbedding> embeddings, const std::string& segmentId) {
    const auto found = std::find_if(embeddings.begin(), embeddings.end(),
                                    [&](const RawEmbedding& raw) { return raw.segmentId == segmentId; });
    if (found == embeddings.end()) return {std::move(embeddings), std::nullopt, false};
    RawEmbedding removed = std::move(*found);
    embeddings.erase(found);
    // The current embedding still contains the removed one, so even the mean of one or two is better.
    const bool shouldRecalculate = !embeddings.empty();
    return {std::move(embeddings), std::move(removed), shouldRecalculate};
}

std::vector<std::vector<float>> embeddingsOf(std::span<const RawEmbedding> embeddings) {
    std::vector<std::vector<float>> values;
    for (const RawEmbedding& raw : embeddings) values.push_back(raw.embedding);
    return values;
}

std::optional<SpeakerUpdateResult>
updateSpeakerWithSegment(const std::vector<float>& currentMainEmbedding,
                         const std::vector<RawEmbedding>& currentRawEmbeddings, float currentDuration,
                         float segmentDuration, const std::vector<float>& segmentEmbedding,
                         const std::string& segmentId, float alpha, float minSegmentDuration) {
    if (segmentDuration < minSegmentDuration || !validateEmbedding(segmentEmbedding)) return std::nullopt;
    const std::vector<float> normalized = l2Normalize(segmentEmbedding);
    auto added = addRawEmbedding(currentRawEmbeddings, segmentId, normalized, Date::now());
    if (!added) return std::nullopt;
    return SpeakerUpdateResult{updateEmbedding(currentMainEmbedding, normalized, alpha),
                               std::move(added->updated), currentDuration + segmentDuration,
                               added->shouldRecalculate};
}

SpeakerMerge mergeSpeakers(const std::vector<RawEmbedding>& speaker1Raw, float speaker1Duration,
                           const std::vector<RawEmbedding>& speaker2Raw, float speaker2Duration,
                           std::size_t maxCapacity) {
    std::vector<RawEmbedding> all = joined(speaker1Raw, speaker2Raw, maxCapacity);
    auto mean = averageEmbeddings(embeddingsOf(all));
    return {std::move(all), speaker1Duration + speaker2Duration, std::move(mean)};
}

} // namespace vantor::SpeakerUtilities
