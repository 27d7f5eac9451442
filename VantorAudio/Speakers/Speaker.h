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

/// A speaker's embedding, a list of numbers that describes the voice, as computed from one segment of speech.
/// "Raw" means that it isn't a mean of several embeddings.
struct RawEmbedding {
    /// Scales the embedding to unit length.
    RawEmbedding(std::string segmentId, std::vector<float> embedding, platform::Date timestamp);

    std::string segmentId; ///< usually a UUID
    std::vector<float> embedding;
    platform::Date timestamp;

    /// Reads the output of `toJson`. Doesn't scale the embedding again. Throws platform::JsonError if a field
    /// is missing.
    static RawEmbedding fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const RawEmbedding&) const = default;
};

/// A known speaker. A new voice is compared with `currentEmbedding`, also called the main embedding. The main
/// embedding is based on `rawEmbeddings`, which come from the latest segments of the speaker's speech.
/// Embeddings close to zero come from silence and are ignored.
class Speaker {
public:
    static constexpr std::size_t maxRawEmbeddings = 50;

    /// By default, the id is a random UUID and the name is the id. Scales the embedding to unit length.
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
    bool isPermanent; ///< whether SpeakerManager protects the speaker from being removed or replaced

    /// Adds `duration` seconds of new speech with this embedding. The main embedding becomes a mix of the
    /// mean of all raw embeddings and of the new embedding. `alpha` is the weight of the mean, from 0 to 1.
    void updateMainEmbedding(float duration, const std::vector<float>& embedding,
                             const std::string& segmentId, float alpha);
    /// Adds an embedding, drops the first one if there are too many, and sets the main embedding to their
    /// mean. If there are no raw embeddings yet, first adds the main one, so that it counts for the mean.
    void addRawEmbedding(RawEmbedding embedding);
    std::optional<RawEmbedding> removeRawEmbedding(const std::string& segmentId);
    /// Sets the main embedding to the mean of the raw ones, if there are any.
    void recalculateMainEmbedding();
    /// Adds the speech of another speaker. If there are too many raw embeddings, keeps the newest. Despite
    /// its name, `keepName` is a new name for the speaker. Without it, the name stays the same.
    void mergeWith(const Speaker& other, const std::optional<std::string>& keepName = {});

    /// Reads the output of `toJson`. Doesn't scale embeddings again. Throws platform::JsonError if a field is
    /// missing.
    static Speaker fromJson(const platform::Json& json);
    platform::Json toJson() const;

    /// Compares only the ids.
    bool operator==(const Speaker& other) const { return id_ == other.id_; }

private:
    void addCurrentToRawEmbeddings(std::size_t newEmbeddingSize);

    std::string id_;
};

/// Returns the number in an id like "7", "+7" or "-3", or nothing for any other id.
std::optional<std::int64_t> speakerNumber(const std::string& id);
/// Returns whether an embedding's norm is finite and above 0.1. Embeddings of silence have lower norms.
bool hasUsableMagnitude(std::span<const float> embedding);
/// Joins both lists. If there are more than `maxCapacity`, keeps the newest and returns them newest first.
std::vector<RawEmbedding> joined(const std::vector<RawEmbedding>& first,
                                 const std::vector<RawEmbedding>& second, std::size_t maxCapacity);

/// A summary of a speaker, to be passed to other parts of a program. Its id is a number: the speaker's own id
/// or, if that is no number, its hash, which may be different the next time the program runs.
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

/// How SpeakerManager::initializeKnownSpeakers treats the speakers that exist already.
enum class SpeakerInitializationMode {
    reset,     ///< removes all of them first
    merge,     ///< combines a new speaker with the existing one of the same id
    overwrite, ///< replaces the existing speaker of the same id
    skip,      ///< keeps the existing speaker, and ignores the new one of the same id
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
