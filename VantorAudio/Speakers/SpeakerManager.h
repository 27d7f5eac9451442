#pragma once

#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Speakers/Speaker.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace vantor {

/// Keeps the known speakers, and recognises them by the embeddings of their speech. An embedding is a list of
/// numbers that describes a voice; the cosine distance between two of them is 0 for the same voice and grows
/// up to 2. New speakers get the ids "1", "2" and so on.
///
/// Copies are independent. Not thread-safe. Never throws; unknown ids are ignored.
class SpeakerManager {
public:
    static constexpr std::size_t embeddingSize = 256;
    using Database = std::map<std::string, Speaker>; ///< speakers by id

    SpeakerManager(float speakerThreshold, float embeddingThreshold, float minSpeechDuration,
                   float minEmbeddingUpdateDuration);

    float speakerThreshold;           ///< cosine distance below which a voice belongs to a speaker
    float embeddingThreshold;         ///< distance below which speech also changes the speaker's embedding
    float minSpeechDuration;          ///< seconds needed for a new speaker
    float minEmbeddingUpdateDuration; ///< has no effect; kept for callers that set it

    /// Finds the speaker with this voice, or adds a new one, and returns the updated speaker. Returns nothing
    /// if the embedding has the wrong size or values that aren't finite. Also returns nothing if the voice is
    /// unknown and speaks for too short a time.
    std::optional<Speaker> assignSpeaker(const std::vector<float>& embedding, float speechDuration,
                                         std::optional<float> speakerThreshold = {});
    /// Adds speakers, except those whose embedding has the wrong size or values that aren't finite. `mode`
    /// determines what happens to existing speakers with the same id. With `preserveIfPermanent`, permanent
    /// ones stay unchanged.
    ///
    /// For speakers whom `assignSpeaker` adds later, numbering continues after the highest id so far: after
    /// "7" comes "8". The mode `reset` forgets the ids of removed speakers.
    void initializeKnownSpeakers(const std::vector<Speaker>& speakers, SpeakerInitializationMode mode,
                                 bool preserveIfPermanent);
    void reset(bool keepIfPermanent);

    using Match = std::pair<std::string, float>; ///< id and distance
    /// Returns the closest speaker, or nothing if the distance is above the threshold.
    std::optional<Match> findSpeaker(const std::vector<float>& embedding,
                                     std::optional<float> speakerThreshold = {}) const;
    /// Returns all speakers up to the threshold, closest first.
    std::vector<Match> findMatchingSpeakers(const std::vector<float>& embedding,
                                            std::optional<float> speakerThreshold = {}) const;
    using Predicate = std::function<bool(const Speaker&)>;
    std::vector<std::string> findSpeakers(const Predicate& predicate) const;

    bool hasSpeaker(const std::string& id) const { return speakers_.contains(id); }
    std::optional<Speaker> getSpeaker(const std::string& id) const;
    std::size_t speakerCount() const { return speakers_.size(); }
    std::vector<std::string> speakerIds() const; ///< sorted as text
    /// Despite its name, returns ids, just like `speakerIds`.
    std::vector<std::string> getCurrentSpeakerNames() const { return speakerIds(); }
    std::vector<std::string> permanentSpeakerIds() const;
    Database getAllSpeakers() const { return speakers_; } ///< a copy: the speakers may change meanwhile
    std::vector<Speaker> getSpeakerList() const;

    /// Makes a speaker permanent. Parameters such as `keepIfPermanent` protect permanent speakers.
    void makeSpeakerPermanent(const std::string& id) { setPermanent(id, true); }
    void revokePermanence(const std::string& id) { setPermanent(id, false); }
    void resetPermanentFlags();

    /// Moves the speech of `source` to `destination` and removes `source`. With `stopIfPermanent`, does
    /// nothing if `source` is permanent.
    void mergeSpeaker(const std::string& source, const std::string& destination,
                      const std::optional<std::string>& mergedName = {}, bool stopIfPermanent = true);
    struct MergeablePair {
        std::string speakerToMerge, destination;
        bool operator==(const MergeablePair&) const = default;
    };
    /// Returns pairs of speakers whose distance is below the threshold: they may be the same person.
    std::vector<MergeablePair> findMergeablePairs(std::optional<float> speakerThreshold = {},
                                                  bool excludeIfBothPermanent = true) const;

    void removeSpeaker(const std::string& id, bool keepIfPermanent = true);
    void removeSpeakersInactiveSince(platform::Date date, bool keepIfPermanent = true);
    void removeSpeakersInactiveFor(double seconds, bool keepIfPermanent = true) {
        removeSpeakersInactiveSince(platform::Date::now() - seconds, keepIfPermanent);
    }
    void removeSpeakers(const Predicate& predicate, bool keepIfPermanent = true);

    /// Adds a speaker, or replaces the one with the same id. The creation time stays, and a permanent speaker
    /// stays permanent. This is how to name a speaker:
    ///
    ///     Speaker speaker = speakers.getSpeaker("1").value();
    ///     speaker.name = "Anna";
    ///     speakers.upsertSpeaker(speaker);
    ///
    /// Ignores a speaker whose embedding has values that aren't finite.
    void upsertSpeaker(const Speaker& speaker);

    /// Moves the raw embedding of one segment to another speaker. Leaves both speakers' `currentEmbedding` as
    /// it is. Returns false if the segment or a speaker is unknown.
    bool reassignSegment(const std::string& segmentId, const std::string& from, const std::string& to);

    struct Stats {
        std::int64_t totalSpeakers = 0;
        float totalDuration = 0;
        /// How well the speakers are known: the mean number of updates divided by 10, but at most 1.
        float averageConfidence = 0;
        std::int64_t speakersWithHistory = 0; ///< those with raw embeddings
        bool operator==(const Stats&) const = default;
    };
    Stats getGlobalSpeakerStats() const;

private:
    std::optional<Match> closest(const std::vector<float>& embedding) const;
    void updateExistingSpeaker(Speaker& speaker, const std::vector<float>& embedding, float duration,
                               float distance) const;
    std::string nextFreeId();
    void continueNumberingAfter(const std::string& id);
    void setPermanent(const std::string& id, bool isPermanent);
    void remove(const Predicate& predicate, bool keepIfPermanent, const char* reason);

    AppLogger logger_{"SpeakerManager"};
    Database speakers_;
    std::int64_t nextSpeakerId_ = 1;
};

} // namespace vantor
