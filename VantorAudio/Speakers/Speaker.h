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

/// What a speaker sounded like in one segment of speech.
struct RawEmbedding {
    /// Brings the embedding to length 1.
    RawEmbedding(std::string segmentId, std::vector<float> embedding, platform::Date timestamp);

    std::string segmentId; ///< a UUID
    std::vector<float> embedding;
    platform::Date timestamp;

    /// Takes the record as it is. Throws platform::JsonError unless every field is there.
    static RawEmbedding fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const RawEmbedding&) const = default;
};

/// A known voice, as it is compared with new ones: the mean of what was heard of it last. Embeddings near
/// silence never count.
class Speaker {
public:
    static constexpr std::size_t maxRawEmbeddings = 50;

    /// Without an id it gets a random UUID, without a name its id for one. Brings the embedding to length 1.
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

    /// New speech: `alpha` is the weight of what the voice was before.
    void updateMainEmbedding(float duration, const std::vector<float>& embedding,
                             const std::string& segmentId, float alpha);
    /// In place of the first one when there are too many. Where there are none, as of a voice that was made
    /// known by its embedding alone, that one counts as heard, too.
    void addRawEmbedding(RawEmbedding embedding);
    std::optional<RawEmbedding> removeRawEmbedding(const std::string& segmentId);
    /// The mean of the raw embeddings, if there are any.
    void recalculateMainEmbedding();
    /// Takes over what was heard of another one, of too much the newest.
    void mergeWith(const Speaker& other, const std::optional<std::string>& keepName = {});

    /// Takes the record as it is. Throws platform::JsonError unless every field is there.
    static Speaker fromJson(const platform::Json& json);
    platform::Json toJson() const;

    /// By id alone.
    bool operator==(const Speaker& other) const { return id_ == other.id_; }

private:
    void countCurrentAsHeard(std::size_t embeddingSize);

    std::string id_;
};

/// The number that an id stands for, as "7", "+7" or "-3".
std::optional<std::int64_t> speakerNumber(const std::string& id);
/// Whether there is enough sound in an embedding, before it is brought to length 1.
bool hasEnergy(std::span<const float> embedding);
/// One list, of too many embeddings the newest ones, newest first.
std::vector<RawEmbedding> joined(const std::vector<RawEmbedding>& first,
                                 const std::vector<RawEmbedding>& second, std::size_t maxCapacity);

/// A summary with a number for an id: the profile's own, else one made of the text, the same within one run.
struct SendableSpeaker {
    static SendableSpeaker of(const Speaker& speaker);

    std::int64_t id = 0;
    std::string name;
    float duration = 0;
    std::vector<float> mainEmbedding;
    platform::Date createdAt;
    platform::Date updatedAt;

    std::string label() const; ///< the name, or "Speaker #7"
    /// By id and name.
    bool operator==(const SendableSpeaker& other) const { return id == other.id && name == other.name; }
};

/// What happens to known speakers whose id is there already.
enum class SpeakerInitializationMode {
    reset, ///< all others go first
    merge,
    overwrite,
    skip,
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
