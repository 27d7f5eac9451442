#pragma once

#include "Platform/System/Error.h"
#include "VantorAudio/Diarization/Timeline/DiarizerSpeaker.h"
#include "VantorAudio/Diarization/Timeline/DiarizerTimelineConfig.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// What a model says about one chunk: one probability a slot, frame after frame.
struct DiarizerChunkResult {
    std::int64_t startFrame = 0; ///< of the finalized part, in the stream
    std::vector<float> finalizedPredictions;
    std::int64_t finalizedFrameCount = 0;
    std::vector<float> tentativePredictions; ///< follow the finalized ones; the next chunk replaces them
    std::int64_t tentativeFrameCount = 0;

    std::int64_t tentativeStartFrame() const { return startFrame + finalizedFrameCount; }
    /// Frames count from the part's start; 0 for what isn't there.
    float probability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
};

/// The segments that a chunk brought, by slot, then by time.
struct DiarizerTimelineUpdate {
    std::vector<DiarizerSegment> finalizedSegments;
    std::vector<DiarizerSegment> tentativeSegments;
    DiarizerChunkResult chunkResult;
};

/// A list of predictions that isn't made of whole frames.
class DiarizerTimelineError : public platform::Error {
public:
    enum class Case { misalignedFinalizedPredictions, misalignedTentativePredictions };
    DiarizerTimelineError(Case kind, std::size_t count, std::int64_t speakerCount);

    Case kind;
    std::size_t count;
    std::int64_t speakerCount;
};

/// Turns the probabilities of a diarization model, chunk by chunk, into who speaks when. Frames count from
/// the first one after creation or the last reset.
///
///     const DiarizerTimelineUpdate update = timeline.addPredictions(finalized, tentative);
///     for (const DiarizerSegment& segment : update.finalizedSegments) …
///
/// Any thread; each call is one step.
class DiarizerTimeline {
    struct SegmentScratch;

public:
    using Speakers = std::map<std::int64_t, std::shared_ptr<DiarizerSpeaker>>; ///< by slot
    /// Everything but the configuration, at one moment.
    class Snapshot {
        friend DiarizerTimeline;
        std::map<std::int64_t, DiarizerSpeaker::Snapshot> speakers;
        std::vector<float> finalizedPredictions, tentativePredictions;
        std::int64_t numFinalizedFrames = 0;
        std::vector<SegmentScratch> scratches;
        bool isEnded = false;
    };

    struct ConfiguredSnapshot {
        DiarizerTimelineConfig config;
        Snapshot snapshot;
    };

    /// Throws std::invalid_argument without speakers, or when a frame has no duration.
    explicit DiarizerTimeline(const DiarizerTimelineConfig& config);
    /// A whole recording, as `rebuild`.
    DiarizerTimeline(const DiarizerTimelineConfig& config, std::vector<float> finalizedPredictions,
                     std::vector<float> tentativePredictions, bool isComplete);
    /// The speakers come back as new objects, and only with `storeSegments`. The configuration must have the
    /// snapshot's number of slots; throws std::invalid_argument otherwise.
    DiarizerTimeline(const DiarizerTimelineConfig& config, const Snapshot& snapshot);
    explicit DiarizerTimeline(const ConfiguredSnapshot& configured)
        : DiarizerTimeline(configured.config, configured.snapshot) {}

    const DiarizerTimelineConfig& config() const { return config_; }
    std::int64_t speakerCapacity() const { return config_.numSpeakers; }

    std::vector<float> finalizedPredictions() const; ///< those that are stored
    std::vector<float> tentativePredictions() const;
    std::int64_t numFinalizedFrames() const;
    std::int64_t numTentativeFrames() const;
    std::int64_t numFrames() const;
    float finalizedDuration() const { return config_.frameDurationSeconds * float(numFinalizedFrames()); }
    float tentativeDuration() const { return config_.frameDurationSeconds * float(numTentativeFrames()); }
    float duration() const { return config_.frameDurationSeconds * float(numFrames()); }
    /// Of a frame of the stream; NaN when it isn't stored.
    float probability(std::int64_t speaker, std::int64_t frame) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame) const;
    Speakers speakers() const;
    bool hasSegments() const;

    /// These three throw DiarizerTimelineError, and change nothing then.
    DiarizerTimelineUpdate addPredictions(std::vector<float> finalizedPredictions,
                                          std::vector<float> tentativePredictions);
    /// The stream goes on by the chunk's `finalizedFrameCount`, whatever it holds.
    DiarizerTimelineUpdate addChunk(DiarizerChunkResult chunk);
    /// Begins anew with a whole recording; `isComplete` finalizes it.
    DiarizerTimelineUpdate rebuild(std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions, bool keepingSpeakers,
                                   bool isComplete);

    /// Nothing more will come for the tentative frames: they count as finalized, and so do their segments,
    /// whose `isFinalized` stays false. A chunk after this begins with silence before it.
    void finalize();
    /// Speakers that stay lose their segments.
    void reset(bool keepingSpeakers);
    /// The predicate may use its speaker, but not the timeline.
    void resetKeeping(const std::function<bool(const DiarizerSpeaker&)>& isKept);

    Snapshot takeSnapshot() const;
    /// `keepingSpeakers`: names and speakers that came after the snapshot stay. Speakers that have gone don't
    /// come back.
    void rollback(const Snapshot& snapshot, bool keepingSpeakers);

    /// Enrolment. Without a slot the first free one is meant. Null, and no change, when there is no such
    /// slot.
    std::shared_ptr<DiarizerSpeaker> upsertSpeaker(std::optional<std::string> name,
                                                   std::optional<std::int64_t> slot = {});
    /// In place of the slot's speaker. `transferCurrentSegment`: who is speaking now is the new one.
    std::shared_ptr<DiarizerSpeaker> upsertSpeaker(std::shared_ptr<DiarizerSpeaker> speaker,
                                                   std::optional<std::int64_t> slot,
                                                   bool transferCurrentSegment);
    std::shared_ptr<DiarizerSpeaker> removeSpeaker(std::int64_t slot, bool clearCurrentSegment);

private:
    /// Where the segmentation of a slot stands after the last finalized frame. A segment grows by runs of
    /// speech; the last run belongs to it only once it is long enough.
    struct SegmentScratch {
        bool speaking = false;   ///< a run is open
        bool hasSegment = false; ///< a closed segment waits for a run that may join it
        std::int64_t startFrame = INT64_MIN, endFrame = INT64_MIN;
        float activitySum = 0;
        std::int64_t activeFrameCount = 0;
        std::int64_t unmergedStartFrame = INT64_MIN; ///< of the open run, as the next two
        float unmergedActivitySum = 0;
        std::int64_t unmergedActiveFrameCount = 0;
    };
    class Segmentation;

    // All of these are called under the lock.
    void verifyPredictionCounts(std::span<const float> finalized, std::span<const float> tentative) const;
    DiarizerTimelineUpdate segment(DiarizerChunkResult chunk);
    DiarizerTimelineUpdate segment(std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions);
    std::vector<DiarizerSegment> updateSegments(std::span<const float> predictions, bool isFinalized);
    void finalizeUnlocked();
    void resetUnlocked();
    void trimPredictions();
    std::optional<std::int64_t> slotOrFree(std::optional<std::int64_t> slot) const;
    float storedValue(std::span<const float> values, std::int64_t speaker, std::int64_t frame) const;

    const DiarizerTimelineConfig config_;
    mutable std::mutex mutex_; ///< taken before a speaker's
    Speakers speakers_;
    std::vector<float> finalizedPredictions_, tentativePredictions_;
    std::int64_t finalizedCursorFrame_ = 0; ///< behind the last finalized frame
    std::vector<SegmentScratch> scratches_;
    bool isEnded_ = false; ///< finalized: the scratches' segments are stored, the next chunk needs fresh ones
};

} // namespace vantor
