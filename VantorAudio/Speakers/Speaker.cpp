#include "VantorAudio/Speakers/Speaker.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Random.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Speakers/SpeakerUtilities.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace vantor {

using platform::Date;
using platform::Json;
using platform::JsonRecord;
using VDSPOperations::l2Normalize;

std::optional<std::int64_t> speakerNumber(const std::string& id) {
    return platform::numbers::parseInteger(id, /*allowPlus=*/true);
}

bool hasUsableMagnitude(std::span<const float> embedding) {
    const float squaredLength = platform::dotProduct(embedding, embedding);
    return squaredLength > 0.01f && std::isfinite(squaredLength);
}

std::vector<RawEmbedding> joined(const std::vector<RawEmbedding>& first,
                                 const std::vector<RawEmbedding>& second, std::size_t maxCapacity) {
    std::vector<RawEmbedding> all = first;
    all.insert(all.end(), second.begin(), second.end());
    if (all.size() <= maxCapacity) return all;
    std::stable_sort(all.begin(), all.end(),
                     [](const RawEmbedding& a, const RawEmbedding& b) { return a.timestamp > b.timestamp; });
    all.erase(all.begin() + std::ptrdiff_t(maxCapacity), all.end());
    return all;
}

RawEmbedding::RawEmbedding(std::string segment, std::vector<float> values, Date time)
    : segmentId(std::move(segment)), embedding(l2Normalize(std::move(values))), timestamp(time) {}

RawEmbedding RawEmbedding::fromJson(const Json& json) {
    const JsonRecord record(json);
    RawEmbedding result(record.required<std::string>("segmentId"), {},
                        {record.required<double>("timestamp")});
    // The constructor would scale the embedding and, with rounding, change it slightly.
    result.embedding = record.required<std::vector<float>>("embedding");
    return result;
}

Json RawEmbedding::toJson() const {
    return Json::object(
        {{"segmentId", segmentId}, {"embedding", embedding}, {"timestamp", timestamp.secondsSince1970}});
}

Speaker::Speaker(std::optional<std::string> id, std::optional<std::string> displayName,
                 std::vector<float> embedding, float seconds, std::optional<Date> created,
                 std::optional<Date> updated, bool permanent)
    : currentEmbedding(l2Normalize(std::move(embedding))),
      duration(seconds),
      createdAt(created.value_or(Date::now())),
      // If the caller gives neither time, both are exactly equal.
      updatedAt(updated.value_or(created ? Date::now() : createdAt)),
      isPermanent(permanent),
      id_(id ? *std::move(id) : platform::uuid()) {
    name = displayName ? *std::move(displayName) : id_;
}

void Speaker::updateMainEmbedding(float seconds, const std::vector<float>& embedding,
                                  const std::string& segmentId, float alpha) {
    if (!hasUsableMagnitude(embedding)) return;
    const std::vector<float> normalized = l2Normalize(embedding);
    addRawEmbedding({segmentId, normalized, Date::now()});
    if (currentEmbedding.size() == normalized.size())
        currentEmbedding = SpeakerUtilities::blend(currentEmbedding, normalized, alpha);
    duration += seconds;
    updatedAt = Date::now();
    ++updateCount;
}

void Speaker::addRawEmbedding(RawEmbedding embedding) {
    if (!hasUsableMagnitude(embedding.embedding)) return;
    addCurrentToRawEmbeddings(embedding.embedding.size());
    if (rawEmbeddings.size() >= maxRawEmbeddings) rawEmbeddings.erase(rawEmbeddings.begin());
    rawEmbeddings.push_back(std::move(embedding));
    recalculateMainEmbedding();
}

/// Called before new raw embeddings are added. If there are none yet, first adds the current embedding, so
/// that it counts for the mean. That is only possible if it has as many values as the new ones.
void Speaker::addCurrentToRawEmbeddings(std::size_t newEmbeddingSize) {
    if (rawEmbeddings.empty() && currentEmbedding.size() == newEmbeddingSize &&
        hasUsableMagnitude(currentEmbedding))
        rawEmbeddings.emplace_back(platform::uuid(), currentEmbedding, updatedAt);
}

std::optional<RawEmbedding> Speaker::removeRawEmbedding(const std::string& segmentId) {
    auto removal = SpeakerUtilities::removeRawEmbedding(std::move(rawEmbeddings), segmentId);
    rawEmbeddings = std::move(removal.updated);
    if (removal.removed) recalculateMainEmbedding();
    return std::move(removal.removed);
}

void Speaker::recalculateMainEmbedding() {
    auto mean = SpeakerUtilities::averageEmbeddings(SpeakerUtilities::embeddingsOf(rawEmbeddings));
    if (!mean) return;
    currentEmbedding = *std::move(mean);
    updatedAt = Date::now();
}

void Speaker::mergeWith(const Speaker& other, const std::optional<std::string>& newName) {
    // The main embedding can only join the mean if it is as long as the other speaker's embeddings.
    if (!other.rawEmbeddings.empty()) addCurrentToRawEmbeddings(other.rawEmbeddings[0].embedding.size());
    rawEmbeddings = joined(rawEmbeddings, other.rawEmbeddings, maxRawEmbeddings);
    duration += other.duration;
    if (newName) name = *newName;
    recalculateMainEmbedding();
    updatedAt = Date::now();
    updateCount += other.updateCount;
}

Speaker Speaker::fromJson(const Json& json) {
    const JsonRecord record(json);
    Speaker speaker(record.required<std::string>("id"), record.required<std::string>("name"), {},
                    record.required<float>("duration"), Date{record.required<double>("createdAt")},
                    Date{record.required<double>("updatedAt")}, record.required<bool>("isPermanent"));
    speaker.currentEmbedding = record.required<std::vector<float>>("currentEmbedding");
    speaker.updateCount = record.required<std::int64_t>("updateCount");
    for (const Json& embedding : record.required<std::vector<Json>>("rawEmbeddings"))
        speaker.rawEmbeddings.push_back(RawEmbedding::fromJson(embedding));
    return speaker;
}

Json Speaker::toJson() const {
    Json::Array embeddings;
    for (const RawEmbedding& embedding : rawEmbeddings) embeddings.push_back(embedding.toJson());
    return Json::object({{"id", id_},
                         {"name", name},
                         {"currentEmbedding", currentEmbedding},
                         {"duration", duration},
                         {"createdAt", createdAt.secondsSince1970},
                         {"updatedAt", updatedAt.secondsSince1970},
                         {"updateCount", updateCount},
                         {"rawEmbeddings", std::move(embeddings)},
                         {"isPermanent", isPermanent}});
}

SendableSpeaker SendableSpeaker::of(const Speaker& speaker) {
    const auto number = speakerNumber(speaker.id());
    return {number ? *number : std::int64_t(std::hash<std::string>()(speaker.id()) & INT64_MAX),
            speaker.name,
            speaker.duration,
            speaker.currentEmbedding,
            speaker.createdAt,
            speaker.updatedAt};
}

std::string SendableSpeaker::label() const { return name.empty() ? fmt::format("Speaker #{}", id) : name; }

} // namespace vantor
