#include "VantorAudio/Speakers/SpeakerManager.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/System/Random.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Speakers/SpeakerUtilities.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

namespace vantor {

using platform::Date;
using SpeakerUtilities::cosineDistance;

namespace {

std::string text(float value) { return platform::numbers::toText(value, /*keepsPointZero=*/true); }

bool isFinite(std::span<const float> embedding) {
    // A single NaN or infinity makes the sum of the squares NaN or infinite.
    return std::isfinite(platform::dotProduct(embedding, embedding));
}

} // namespace

SpeakerManager::SpeakerManager(float maxSpeakerDistance, float maxUpdateDistance, float minSpeechSeconds,
                               float minUpdateSeconds)
    : speakerThreshold(maxSpeakerDistance),
      embeddingThreshold(maxUpdateDistance),
      minSpeechDuration(minSpeechSeconds),
      minEmbeddingUpdateDuration(minUpdateSeconds) {}

std::optional<Speaker> SpeakerManager::assignSpeaker(const std::vector<float>& embedding,
                                                     float speechDuration, std::optional<float> threshold) {
    if (embedding.size() != embeddingSize) {
        logger_.error(fmt::format("Invalid embedding size: {}", embedding.size()));
        return std::nullopt;
    }
    if (!isFinite(embedding)) {
        logger_.error("Embedding contains NaN or Inf");
        return std::nullopt;
    }
    const std::vector<float> normalized = VDSPOperations::l2Normalize(embedding);
    const auto match = closest(normalized);
    const float distance = match ? match->second : std::numeric_limits<float>::infinity();
    if (match && distance < threshold.value_or(speakerThreshold)) {
        Speaker& speaker = speakers_.at(match->first);
        updateExistingSpeaker(speaker, normalized, speechDuration, distance);
        return speaker;
    }
    if (speechDuration < minSpeechDuration) {
        logger_.debug("Audio segment too short (" + text(speechDuration) + "s) to create new speaker");
        return std::nullopt;
    }

    const std::string id = nextFreeId();
    Speaker speaker(id, "Speaker " + id, normalized, speechDuration);
    if (hasUsableMagnitude(normalized)) // zeros can't be scaled to length 1
        speaker.rawEmbeddings.emplace_back(platform::uuid(), normalized, Date::now());
    logger_.info("Created new speaker " + id + " (distance to closest: " + text(distance) + ")");
    return speakers_.insert_or_assign(id, std::move(speaker)).first->second;
}

std::optional<SpeakerManager::Match> SpeakerManager::closest(const std::vector<float>& embedding) const {
    std::optional<Match> best;
    float least = std::numeric_limits<float>::infinity();
    for (const auto& [id, speaker] : speakers_)
        if (const float distance = cosineDistance(embedding, speaker.currentEmbedding); distance < least) {
            best = {id, distance};
            least = distance;
        }
    return best;
}

void SpeakerManager::updateExistingSpeaker(Speaker& speaker, const std::vector<float>& embedding,
                                           float duration, float distance) const {
    constexpr float previousWeight = 0.9f;
    if (distance < embeddingThreshold) {
        speaker.updateMainEmbedding(duration, embedding, platform::uuid(), previousWeight);
        return;
    }
    speaker.duration += duration;
    speaker.updatedAt = Date::now();
}

/// Returns the next number that no speaker has as id yet.
std::string SpeakerManager::nextFreeId() {
    for (;;) {
        std::string id = std::to_string(nextSpeakerId_);
        nextSpeakerId_ = nextSpeakerId_ == INT64_MAX ? 1 : nextSpeakerId_ + 1;
        if (!hasSpeaker(id)) return id;
    }
}

/// Makes all later ids higher than this one. Never lowers the next id, because stored results may still refer
/// to the old ones.
void SpeakerManager::continueNumberingAfter(const std::string& id) {
    if (const auto number = speakerNumber(id); number && *number < INT64_MAX)
        nextSpeakerId_ = std::max(nextSpeakerId_, *number + 1);
}

void SpeakerManager::initializeKnownSpeakers(const std::vector<Speaker>& speakers,
                                             SpeakerInitializationMode mode, bool preserveIfPermanent) {
    using Mode = SpeakerInitializationMode;
    if (mode == Mode::reset) reset(preserveIfPermanent);
    for (const Speaker& speaker : speakers) {
        const std::string& id = speaker.id();
        if (speaker.currentEmbedding.size() != embeddingSize) {
            logger_.warning(fmt::format("Skipping speaker {} - invalid embedding size: {}", id,
                                        speaker.currentEmbedding.size()));
            continue;
        }
        if (!isFinite(speaker.currentEmbedding)) {
            logger_.warning("Skipping speaker " + id + " - embedding contains NaN or Inf");
            continue;
        }
        if (const auto [stored, isNew] = speakers_.try_emplace(id, speaker); !isNew) {
            Speaker& old = stored->second;
            const std::string problem = "Speaker " + id + " is already initialized. ";
            if (mode == Mode::skip) {
                logger_.warning(problem + "Skipping new speaker.");
                continue;
            }
            if (preserveIfPermanent && old.isPermanent) {
                // The new speaker has the same id as the old one, so the first message names it twice.
                logger_.warning(mode == Mode::merge
                                    ? "Failed to merge Speaker " + id + " into Speaker " + id +
                                          " because the existing speaker is permanent. Skipping"
                                    : "Failed to overwrite Speaker " + id +
                                          " because it is permanent. Skipping");
                continue;
            }
            if (mode == Mode::merge) {
                logger_.warning(problem + "Merging with old speaker.");
                old.mergeWith(speaker, speaker.name);
            } else {
                logger_.warning(problem + "Overwriting old speaker.");
                old = speaker;
            }
        }
        continueNumberingAfter(id);
        logger_.info(fmt::format("Initialized known speaker: {} with {} raw embeddings", id,
                                 speaker.rawEmbeddings.size()));
    }
    logger_.info(fmt::format("Initialized with {} known speakers, next ID will be: {}", speakers_.size(),
                             nextSpeakerId_));
}

void SpeakerManager::reset(bool keepIfPermanent) {
    std::erase_if(speakers_,
                  [&](const auto& entry) { return !(keepIfPermanent && entry.second.isPermanent); });
    nextSpeakerId_ = 1;
    for (const auto& [id, speaker] : speakers_) continueNumberingAfter(id);
    logger_.info("Speaker database reset");
}

std::optional<SpeakerManager::Match> SpeakerManager::findSpeaker(const std::vector<float>& embedding,
                                                                 std::optional<float> threshold) const {
    auto match = closest(embedding);
    return match && match->second <= threshold.value_or(speakerThreshold) ? match : std::nullopt;
}

std::vector<SpeakerManager::Match>
SpeakerManager::findMatchingSpeakers(const std::vector<float>& embedding,
                                     std::optional<float> threshold) const {
    std::vector<Match> matches;
    for (const auto& [id, speaker] : speakers_)
        if (const float distance = cosineDistance(embedding, speaker.currentEmbedding);
            distance <= threshold.value_or(speakerThreshold))
            matches.emplace_back(id, distance);
    std::stable_sort(matches.begin(), matches.end(),
                     [](const Match& a, const Match& b) { return a.second < b.second; });
    return matches;
}

std::vector<std::string> SpeakerManager::findSpeakers(const Predicate& predicate) const {
    std::vector<std::string> ids;
    for (const auto& [id, speaker] : speakers_)
        if (predicate(speaker)) ids.push_back(id);
    return ids;
}

std::optional<Speaker> SpeakerManager::getSpeaker(const std::string& id) const {
    const auto found = speakers_.find(id);
    return found == speakers_.end() ? std::nullopt : std::optional(found->second);
}

std::vector<std::string> SpeakerManager::speakerIds() const {
    return findSpeakers([](const Speaker&) { return true; });
}

std::vector<std::string> SpeakerManager::permanentSpeakerIds() const {
    return findSpeakers([](const Speaker& speaker) { return speaker.isPermanent; });
}

std::vector<Speaker> SpeakerManager::getSpeakerList() const {
    std::vector<Speaker> list;
    for (const auto& [id, speaker] : speakers_) list.push_back(speaker);
    return list;
}

void SpeakerManager::setPermanent(const std::string& id, bool isPermanent) {
    const auto found = speakers_.find(id);
    if (found == speakers_.end()) {
        logger_.warning((isPermanent ? "Failed to mark speaker " + id + " as permanent"
                                     : "Failed to revoke permanence from speaker " + id) +
                        " (speaker not found).");
        return;
    }
    logger_.info(isPermanent ? "Marking speaker " + id + " as permanent."
                             : "Revoking permanence from speaker " + id + ".");
    found->second.isPermanent = isPermanent;
}

void SpeakerManager::resetPermanentFlags() {
    for (auto& [id, speaker] : speakers_) speaker.isPermanent = false;
}

void SpeakerManager::mergeSpeaker(const std::string& source, const std::string& destination,
                                  const std::optional<std::string>& mergedName, bool stopIfPermanent) {
    const auto from = speakers_.find(source), to = speakers_.find(destination);
    if (from == to || from == speakers_.end() || to == speakers_.end()) return;
    if (stopIfPermanent && from->second.isPermanent) return;
    to->second.mergeWith(from->second, mergedName);
    speakers_.erase(from);
}

std::vector<SpeakerManager::MergeablePair>
SpeakerManager::findMergeablePairs(std::optional<float> threshold, bool excludeIfBothPermanent) const {
    std::vector<MergeablePair> pairs;
    for (auto a = speakers_.begin(); a != speakers_.end(); ++a)
        for (auto b = std::next(a); b != speakers_.end(); ++b) {
            if (excludeIfBothPermanent && a->second.isPermanent && b->second.isPermanent) {
                logger_.info("findMergeablePairs: Skipping " + a->first + " and " + b->first +
                             " as both are permanent");
                continue;
            }
            if (!(cosineDistance(a->second.currentEmbedding, b->second.currentEmbedding) <
                  threshold.value_or(speakerThreshold)))
                continue;
            // Merge into the second speaker if that one is permanent, otherwise into the first.
            const auto& [source, destination] = b->second.isPermanent ? std::pair(a, b) : std::pair(b, a);
            pairs.push_back({.speakerToMerge = source->first, .destination = destination->first});
        }
    return pairs;
}

void SpeakerManager::removeSpeaker(const std::string& id, bool keepIfPermanent) {
    const auto found = speakers_.find(id);
    if (found == speakers_.end())
        logger_.warning("Failed to remove speaker: " + id + " (Speaker not found)");
    else if (keepIfPermanent && found->second.isPermanent)
        logger_.warning("Failed to remove speaker: " + id + " (Speaker is permanent)");
    else {
        logger_.info("Removing speaker: " + id);
        speakers_.erase(found);
    }
}

void SpeakerManager::removeSpeakersInactiveSince(Date date, bool keepIfPermanent) {
    remove([&](const Speaker& speaker) { return speaker.updatedAt < date; }, keepIfPermanent,
           "due to inactivity");
}

void SpeakerManager::removeSpeakers(const Predicate& predicate, bool keepIfPermanent) {
    remove(predicate, keepIfPermanent, "based on predicate");
}

void SpeakerManager::remove(const Predicate& predicate, bool keepIfPermanent, const char* reason) {
    for (const std::string& id : findSpeakers(predicate)) {
        if (keepIfPermanent && speakers_.at(id).isPermanent) continue;
        logger_.info("Removing speaker " + id + " " + reason);
        speakers_.erase(id);
    }
}

void SpeakerManager::upsertSpeaker(const Speaker& speaker) {
    const std::string& id = speaker.id();
    if (!isFinite(speaker.currentEmbedding)) {
        logger_.warning("Skipping speaker " + id + " - embedding contains NaN or Inf");
        return;
    }
    const auto [entry, isNew] = speakers_.try_emplace(id, speaker);
    Speaker& stored = entry->second;
    if (isNew) {
        stored.currentEmbedding = VDSPOperations::l2Normalize(speaker.currentEmbedding);
        continueNumberingAfter(id);
        logger_.info("Inserted new speaker: " + id);
        return;
    }
    const Speaker old = std::exchange(stored, speaker); // without scaling the new embedding
    stored.createdAt = old.createdAt;
    stored.isPermanent |= old.isPermanent;
    logger_.info("Updated existing speaker: " + id);
}

bool SpeakerManager::reassignSegment(const std::string& segmentId, const std::string& from,
                                     const std::string& to) {
    const auto source = speakers_.find(from), destination = speakers_.find(to);
    if (source == speakers_.end() || destination == speakers_.end()) {
        logger_.warning("One or both speakers not found: from=" + from + ", to=" + to);
        return false;
    }
    auto [rest, moved, _] =
        SpeakerUtilities::removeRawEmbedding(std::move(source->second.rawEmbeddings), segmentId);
    source->second.rawEmbeddings = std::move(rest);
    if (!moved) {
        logger_.warning("Segment " + segmentId + " not found in speaker " + from);
        return false;
    }
    destination->second.rawEmbeddings.push_back(*std::move(moved));
    logger_.info("Reassigned segment " + segmentId + " from " + from + " to " + to);
    return true;
}

SpeakerManager::Stats SpeakerManager::getGlobalSpeakerStats() const {
    if (speakers_.empty()) return {};
    Stats stats{.totalSpeakers = std::ssize(speakers_)};
    std::int64_t updates = 0;
    for (const auto& [id, speaker] : speakers_) {
        stats.totalDuration += speaker.duration;
        updates += speaker.updateCount;
        stats.speakersWithHistory += !speaker.rawEmbeddings.empty();
    }
    constexpr float updatesForFullConfidence = 10;
    const float confidence = float(updates) / float(stats.totalSpeakers) / updatesForFullConfidence;
    stats.averageConfidence = std::min(confidence, 1.0f);
    // The log shows the confidence without its limit.
    logger_.info(fmt::format("Global stats - Speakers: {}, Duration: {:.1f}s, Avg confidence: {:.2f}, "
                             "With history: {}",
                             stats.totalSpeakers, stats.totalDuration, confidence,
                             stats.speakersWithHistory));
    return stats;
}

} // namespace vantor
