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

/// The known speakers. Assigns embeddings to them, or creates new speakers with the ids "1", "2" and so on.
/// Copies are independent. Not thread-safe. Never throws; logs unknown ids.
class SpeakerManager {
public:
    static constexpr std::size_t embeddingSize = 256;
    using Database = std::map<std::string, Speaker>; ///< by id

    SpeakerManager(float speakerThreshold, float embeddingThreshold, float minSpeechDuration,
                   float minEmbeddingUpdateDuration);

    float speakerThreshold;           ///< cosine distance below which a voice belongs to a speaker
    float embeddingThreshold;         ///< the same for speech that also updates the speaker
    float minSpeechDuration;          ///< seconds needed for a new speaker
    float minEmbeddingUpdateDuration; ///< stored, but not used

    /// Returns the updated speaker, known or new. Returns nothing if the embedding has the wrong size or
    /// values that aren't finite, or if an unknown voice speaks for too short a time.
    std::optional<Speaker> assignSpeaker(const std::vector<float>& embedding, float speechDuration,
                                         std::optional<float> speakerThreshold = {});
    /// Adds speakers. Skips those whose embedding has the wrong size or values that aren't finite. Speakers
    /// created later get higher ids than these and, unless `mode` is `reset`, than any before.
    /// `preserveIfPermanent`: existing speakers that are permanent stay unchanged.
    void initializeKnownSpeakers(const std::vector<Speaker>& speakers, SpeakerInitializationMode mode,
                                 bool preserveIfPermanent);
    void reset(bool keepIfPermanent);

    using Match = std::pair<std::string, float>; ///< id and distance
    /// Returns the closest speaker whose distance is at most the threshold.
    std::optional<Match> findSpeaker(const std::vector<float>& embedding,
                                     std::optional<float> speakerThreshold = {}) const;
    /// Returns all such speakers, closest first.
    std::vector<Match> findMatchingSpeakers(const std::vector<float>& embedding,
                                            std::optional<float> speakerThreshold = {}) const;
    using Predicate = std::function<bool(const Speaker&)>;
    std::vector<std::string> findSpeakers(const Predicate& predicate) const;

    bool hasSpeaker(const std::string& id) const { return speakers_.contains(id); }
    std::optional<Speaker> getSpeaker(const std::string& id) const;
    std::size_t speakerCount() const { return speakers_.size(); }
    std::vector<std::string> speakerIds() const; ///< sorted as text
    /// Returns ids, despite its name.
    std::vector<std::string> getCurrentSpeakerNames() const { return speakerIds(); }
    std::vector<std::string> permanentSpeakerIds() const;
    Database getAllSpeakers() const { return speakers_; } ///< a copy: the speakers may change meanwhile
    std::vector<Speaker> getSpeakerList() const;

    /// The other functions can be told to leave permanent speakers alone.
    void makeSpeakerPermanent(const std::string& id) { setPermanent(id, true); }
    void revokePermanence(const std::string& id) { setPermanent(id, false); }
    void resetPermanentFlags();

    /// Moves the speech of `source` to `destination` and removes `source`.
    void mergeSpeaker(const std::string& source, const std::string& destination,
                      const std::optional<std::string>& mergedName = {}, bool stopIfPermanent = true);
    struct MergeablePair {
        std::string speakerToMerge, destination;
        bool operator==(const MergeablePair&) const = default;
    };
    std::vector<MergeablePair> findMergeablePairs(std::optional<float> speakerThreshold = {},
                                                  bool excludeIfBothPermanent = true) const;

    void removeSpeaker(const std::string& id, bool keepIfPermanent = true);
    void removeSpeakersInactiveSince(platform::Date date, bool keepIfPermanent = true);
    void removeSpeakersInactiveFor(double seconds, bool keepIfPermanent = true) {
        removeSpeakersInactiveSince(platform::Date::now() - seconds, keepIfPermanent);
    }
    void removeSpeakers(const Predicate& predicate, bool keepIfPermanent = true);

    /// Replaces the speaker with the same id, except for its permanence and creation time, or adds a new one.
    /// This is how to name a speaker:
    ///
    ///     Speaker speaker = speakers.getSpeaker("1").value();
    ///     speaker.name = "Anna";
    ///     speakers.upsertSpeaker(speaker);
    ///
    /// Ignores a speaker whose embedding has values that aren't finite.
    void upsertSpeaker(const Speaker& speaker);

    /// Moves one segment's raw embedding, without updating the current ones. Returns false if there is none.
    bool reassignSegment(const std::string& segmentId, const std::string& from, const std::string& to);

    struct Stats {
        std::int64_t totalSpeakers = 0;
        float totalDuration = 0;
        float averageConfidence = 0; ///< 1 from an average of ten updates per speaker on
        std::int64_t speakersWithHistory = 0;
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
