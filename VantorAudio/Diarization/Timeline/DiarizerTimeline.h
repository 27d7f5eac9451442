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

/// A model's output for one chunk: one probability per slot, frame by frame.
struct DiarizerChunkResult {
    std::int64_t startFrame = 0; ///< of the finalized part, in the stream
    std::vector<float> finalizedPredictions;
    std::int64_t finalizedFrameCount = 0;
    std::vector<float> tentativePredictions; ///< follow the finalized ones; the next chunk replaces them
    std::int64_t tentativeFrameCount = 0;

    std::int64_t tentativeStartFrame() const { return startFrame + finalizedFrameCount; }
    /// `frame` counts from the start of the respective part. Returns 0 if it is out of range.
    float probability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
};

/// The segments that a chunk added, sorted by slot, then by time.
struct DiarizerTimelineUpdate {
    std::vector<DiarizerSegment> finalizedSegments;
    std::vector<DiarizerSegment> tentativeSegments;
    DiarizerChunkResult chunkResult;
};

/// Thrown if a list of predictions doesn't consist of whole frames.
class DiarizerTimelineError : public platform::Error {
public:
    enum class Case { misalignedFinalizedPredictions, misalignedTentativePredictions };
    DiarizerTimelineError(Case kind, std::size_t count, std::int64_t speakerCount);

    Case kind;
    std::size_t count;
    std::int64_t speakerCount;
};

/// Turns the probabilities of a diarization model into speaker segments, chunk by chunk. Frames are numbered
/// from the first one after creation or the last reset.
///
///     const DiarizerTimelineUpdate update = timeline.addPredictions(finalized, tentative);
///     for (const DiarizerSegment& segment : update.finalizedSegments) …
///
/// Thread-safe; each call is atomic.
class DiarizerTimeline {
    struct SegmentScratch;

public:
    using Speakers = std::map<std::int64_t, std::shared_ptr<DiarizerSpeaker>>; ///< by slot
    /// The complete state, except for the configuration.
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

    /// Throws std::invalid_argument if there are no speakers or the frame duration is invalid.
    explicit DiarizerTimeline(const DiarizerTimelineConfig& config);
    /// Takes a whole recording, like `rebuild`.
    DiarizerTimeline(const DiarizerTimelineConfig& config, std::vector<float> finalizedPredictions,
                     std::vector<float> tentativePredictions, bool isComplete);
    /// Restores a snapshot. Its speakers become new objects, and only with `storeSegments`. Throws
    /// std::invalid_argument unless the configuration has the same number of slots.
    DiarizerTimeline(const DiarizerTimelineConfig& config, const Snapshot& snapshot);
    explicit DiarizerTimeline(const ConfiguredSnapshot& configured)
        : DiarizerTimeline(configured.config, configured.snapshot) {}

    const DiarizerTimelineConfig& config() const { return config_; }
    std::int64_t speakerCapacity() const { return config_.numSpeakers; }

    std::vector<float> finalizedPredictions() const; ///< those still stored
    std::vector<float> tentativePredictions() const;
    std::int64_t numFinalizedFrames() const;
    std::int64_t numTentativeFrames() const;
    std::int64_t numFrames() const;
    float finalizedDuration() const { return config_.frameDurationSeconds * float(numFinalizedFrames()); }
    float tentativeDuration() const { return config_.frameDurationSeconds * float(numTentativeFrames()); }
    float duration() const { return config_.frameDurationSeconds * float(numFrames()); }
    /// `frame` counts from the start of the stream. Returns NaN if it isn't stored.
    float probability(std::int64_t speaker, std::int64_t frame) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame) const;
    Speakers speakers() const;
    bool hasSegments() const;

    /// These three throw DiarizerTimelineError without changing anything.
    DiarizerTimelineUpdate addPredictions(std::vector<float> finalizedPredictions,
                                          std::vector<float> tentativePredictions);
    /// Advances the stream by the chunk's `finalizedFrameCount`, however many predictions it holds.
    DiarizerTimelineUpdate addChunk(DiarizerChunkResult chunk);
    /// Replaces everything by a whole recording; `isComplete` finalizes it.
    DiarizerTimelineUpdate rebuild(std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions, bool keepingSpeakers,
                                   bool isComplete);

    /// Ends the stream: the tentative frames become final, and so do their segments, although their
    /// `isFinalized` stays false. A later chunk is treated as if silence came before it.
    void finalize();
    /// Speakers that are kept lose their segments.
    void reset(bool keepingSpeakers);
    /// `isKept` may use its speaker, but not the timeline.
    void resetKeeping(const std::function<bool(const DiarizerSpeaker&)>& isKept);

    Snapshot takeSnapshot() const;
    /// With `keepingSpeakers`, names and speakers added since the snapshot are kept. Speakers removed since
    /// then don't come back.
    void rollback(const Snapshot& snapshot, bool keepingSpeakers);

    /// Enrols a speaker, by default in the first free slot. Null, and no change, if there is no such slot.
    std::shared_ptr<DiarizerSpeaker> upsertSpeaker(std::optional<std::string> name,
                                                   std::optional<std::int64_t> slot = {});
    /// Replaces the slot's speaker. `transferCurrentSegment` gives the segment in progress to the new one.
    std::shared_ptr<DiarizerSpeaker> upsertSpeaker(std::shared_ptr<DiarizerSpeaker> speaker,
                                                   std::optional<std::int64_t> slot,
                                                   bool transferCurrentSegment);
    std::shared_ptr<DiarizerSpeaker> removeSpeaker(std::int64_t slot, bool clearCurrentSegment);

private:
    /// The state of a slot's segmentation after the last finalized frame. A segment consists of runs of
    /// speech; the latest run joins it only once it is long enough.
    struct SegmentScratch {
        bool speaking = false;   ///< a run is in progress
        bool hasSegment = false; ///< a segment is waiting for a run that may join it
        std::int64_t startFrame = INT64_MIN, endFrame = INT64_MIN;
        float activitySum = 0;
        std::int64_t activeFrameCount = 0;
        std::int64_t unmergedStartFrame = INT64_MIN; ///< of the run in progress, like the next two
        float unmergedActivitySum = 0;
        std::int64_t unmergedActiveFrameCount = 0;
    };
    class Segmentation;

    // All of these are called with `mutex_` held.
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
    mutable std::mutex mutex_; ///< locked before a speaker's
    Speakers speakers_;
    std::vector<float> finalizedPredictions_, tentativePredictions_;
    std::int64_t finalizedCursorFrame_ = 0; ///< one past the last finalized frame
    std::vector<SegmentScratch> scratches_;
    bool isEnded_ = false; ///< finalized: the segments in `scratches_` are stored, the next chunk resets it
};

} // namespace vantor
