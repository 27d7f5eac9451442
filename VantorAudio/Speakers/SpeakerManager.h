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

/// The speakers known so far. Tells for each embedding whose voice it is, or makes a new speaker, "1", "2"
/// and so on. A value: copies are independent, and one thread at a time may use it. Nothing throws; ids that
/// aren't there are said in the log.
class SpeakerManager {
public:
    static constexpr std::size_t embeddingSize = 256;
    using Database = std::map<std::string, Speaker>; ///< by id

    SpeakerManager(float speakerThreshold, float embeddingThreshold, float minSpeechDuration,
                   float minEmbeddingUpdateDuration);

    float speakerThreshold;           ///< cosine distance below which a voice is a speaker's
    float embeddingThreshold;         ///< and below which it also shapes the speaker's profile
    float minSpeechDuration;          ///< seconds that make a new speaker
    float minEmbeddingUpdateDuration; ///< only stored

    /// The speaker as it is now, known or new. Nothing for an embedding of another size or with something
    /// that is no number, and for an unknown voice that says too little.
    std::optional<Speaker> assignSpeaker(const std::vector<float>& embedding, float speechDuration,
                                         std::optional<float> speakerThreshold = {});
    /// New speakers get numbers above those of the given ones, and none that was given before. Embeddings of
    /// another size, or with something that is no number, are left out.
    /// `preserveIfPermanent`: stored speakers that are permanent stay as they are.
    void initializeKnownSpeakers(const std::vector<Speaker>& speakers, SpeakerInitializationMode mode,
                                 bool preserveIfPermanent);
    void reset(bool keepIfPermanent);

    using Match = std::pair<std::string, float>; ///< id and distance
    /// The closest speaker within the threshold, which is included here.
    std::optional<Match> findSpeaker(const std::vector<float>& embedding,
                                     std::optional<float> speakerThreshold = {}) const;
    /// All of them, the closest first.
    std::vector<Match> findMatchingSpeakers(const std::vector<float>& embedding,
                                            std::optional<float> speakerThreshold = {}) const;
    using Predicate = std::function<bool(const Speaker&)>;
    std::vector<std::string> findSpeakers(const Predicate& predicate) const;

    bool hasSpeaker(const std::string& id) const { return speakers_.contains(id); }
    std::optional<Speaker> getSpeaker(const std::string& id) const;
    std::size_t speakerCount() const { return speakers_.size(); }
    std::vector<std::string> speakerIds() const; ///< sorted as text
    /// The same: ids.
    std::vector<std::string> getCurrentSpeakerNames() const { return speakerIds(); }
    std::vector<std::string> permanentSpeakerIds() const;
    Database getAllSpeakers() const { return speakers_; } ///< a copy: the speakers may change meanwhile
    std::vector<Speaker> getSpeakerList() const;

    /// Permanent speakers are those that the other calls can be told to spare.
    void makeSpeakerPermanent(const std::string& id) { setPermanent(id, true); }
    void revokePermanence(const std::string& id) { setPermanent(id, false); }
    void resetPermanentFlags();

    /// `destination` takes over what was heard of `source`, which goes.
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

    /// Takes the place of the stored speaker with that id, whose permanence and time of creation stay, or
    /// adds a new one. So a speaker gets a name:
    ///
    ///     Speaker speaker = speakers.getSpeaker("1").value();
    ///     speaker.name = "Anna";
    ///     speakers.upsertSpeaker(speaker);
    ///
    /// One whose embedding has something that is no number is left out.
    void upsertSpeaker(const Speaker& speaker);

    /// Moves what was heard in one segment; profiles don't change. False when it isn't there.
    bool reassignSegment(const std::string& segmentId, const std::string& from, const std::string& to);

    struct Stats {
        std::int64_t totalSpeakers = 0;
        float totalDuration = 0;
        float averageConfidence = 0; ///< 1 from ten updates a speaker on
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
