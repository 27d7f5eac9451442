#pragma once

#include "Platform/System/Date.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform {
class Json;
}

namespace vantor {

/// The embedding of a speaker in one segment of speech. An embedding is a list of numbers that describes a
/// voice.
struct RawEmbedding {
    /// Scales the embedding to length 1.
    RawEmbedding(std::string segmentId, std::vector<float> embedding, platform::Date timestamp);

    std::string segmentId; ///< usually a UUID
    std::vector<float> embedding;
    platform::Date timestamp;

    /// Reads the record without scaling the embedding. Throws platform::JsonError if a field is missing.
    static RawEmbedding fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const RawEmbedding&) const = default;
};

/// A known speaker. A new voice is compared with `currentEmbedding`, which is based on the latest embeddings
/// of the speaker. Embeddings close to zero come from silence and are ignored.
class Speaker {
public:
    static constexpr std::size_t maxRawEmbeddings = 50; ///< usually, the oldest are dropped

    /// By default, the id is a random UUID and the name is the id. Scales the embedding to length 1.
    Speaker(std::optional<std::string> id, std::optional<std::string> name,
            std::vector<float> currentEmbedding, float duration = 0,
            std::optional<platform::Date> createdAt = {}, std::optional<platform::Date> updatedAt = {},
            bool isPermanent = false);

    const std::string& id() const { return id_; }
    std::string name;
    std::vector<float> currentEmbedding;
    float duration; ///< seconds of speech
    platform::Date createdAt;
    platform::Date updatedAt;
    std::int64_t updateCount = 1;
    std::vector<RawEmbedding> rawEmbeddings;
    bool isPermanent;

    /// Updates the speaker with `duration` seconds of new speech. The current embedding becomes the mean of
    /// the raw ones, mixed with the new one. `alpha` is the weight of the mean, from 0 to 1.
    void updateMainEmbedding(float duration, const std::vector<float>& embedding,
                             const std::string& segmentId, float alpha);
    /// Adds an embedding, drops the first one if there are too many, and sets the current embedding to their
    /// mean. If it is the speaker's first raw embedding, adds the current embedding before it, so that this
    /// isn't lost.
    void addRawEmbedding(RawEmbedding embedding);
    std::optional<RawEmbedding> removeRawEmbedding(const std::string& segmentId);
    /// Sets the current embedding to the mean of the raw ones, if there are any.
    void recalculateMainEmbedding();
    /// Adds the speech of another speaker. If there are too many raw embeddings, keeps the newest.
    void mergeWith(const Speaker& other, const std::optional<std::string>& keepName = {});

    /// Reads the record without scaling the embedding. Throws platform::JsonError if a field is missing.
    static Speaker fromJson(const platform::Json& json);
    platform::Json toJson() const;

    /// Compares only the ids.
    bool operator==(const Speaker& other) const { return id_ == other.id_; }

private:
    void addCurrentToRawEmbeddings(std::size_t embeddingSize);

    std::string id_;
};

/// Returns the number in an id like "7", "+7" or "-3", or nothing for any other id.
std::optional<std::int64_t> speakerNumber(const std::string& id);
/// Returns whether an embedding comes from speech. Silence has embeddings close to zero. Pass the embedding
/// as the model returned it, not scaled to length 1.
bool hasEnergy(std::span<const float> embedding);
/// Joins both lists. If there are more than `maxCapacity`, keeps the newest and returns them newest first.
std::vector<RawEmbedding> joined(const std::vector<RawEmbedding>& first,
                                 const std::vector<RawEmbedding>& second, std::size_t maxCapacity);

/// A summary of a speaker, with a number as id. This is the speaker's own id if it is a number. Otherwise, it
/// is a hash of the id, which may be different the next time the program runs.
struct SendableSpeaker {
    static SendableSpeaker of(const Speaker& speaker);

    std::int64_t id = 0;
    std::string name;
    float duration = 0;
    std::vector<float> mainEmbedding;
    platform::Date createdAt;
    platform::Date updatedAt;

    std::string label() const; ///< the name, or "Speaker #7"
    /// Compares only the ids and names.
    bool operator==(const SendableSpeaker& other) const { return id == other.id && name == other.name; }
};

/// What to do with known speakers whose id already exists.
enum class SpeakerInitializationMode {
    reset,     ///< removes all existing speakers first
    merge,     ///< combines both
    overwrite, ///< replaces the existing speaker
    skip,      ///< keeps the existing speaker
};

} // namespace vantor

template<>
struct std::hash<vantor::Speaker> {
    std::size_t operator()(const vantor::Speaker& speaker) const {
        return std::hash<std::string>()(speaker.id());
    }
};

template<>
struct std::hash<vantor::SendableSpeaker> {
    std::size_t operator()(const vantor::SendableSpeaker& speaker) const {
        return std::hash<std::int64_t>()(speaker.id);
    }
};
