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

/// A model's output for one chunk: for each frame, one probability per slot. A slot stands for a speaker.
/// Finalized frames won't change any more. Tentative ones follow them, and the next chunk replaces them.
struct DiarizerChunkResult {
    std::int64_t startFrame = 0; ///< position of the first finalized frame in the stream
    std::vector<float> finalizedPredictions;
    std::int64_t finalizedFrameCount = 0;
    std::vector<float> tentativePredictions; ///< for the frames after the finalized ones
    std::int64_t tentativeFrameCount = 0;

    std::int64_t tentativeStartFrame() const { return startFrame + finalizedFrameCount; }
    /// Return the probability that a speaker talks in a finalized or a tentative frame. Both count `frame`
    /// from the first frame of its kind, and return 0 if it is out of range.
    float probability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
};

/// The segments that a chunk added, sorted by slot, then by time.
struct DiarizerTimelineUpdate {
    std::vector<DiarizerSegment> finalizedSegments;
    std::vector<DiarizerSegment> tentativeSegments;
    DiarizerChunkResult chunkResult;
};

/// Thrown if the number of predictions isn't a multiple of the number of speakers.
class DiarizerTimelineError : public platform::Error {
public:
    enum class Case { misalignedFinalizedPredictions, misalignedTentativePredictions };
    DiarizerTimelineError(Case kind, std::size_t count, std::int64_t speakerCount);

    Case kind;
    std::size_t count;
    std::int64_t speakerCount;
};

/// Turns the probabilities of a diarization model into speaker segments, chunk by chunk. Frames are numbered
/// from 0, beginning with the first one after creation or the last reset.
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
    /// Takes the predictions for a whole recording, like `rebuild`.
    DiarizerTimeline(const DiarizerTimelineConfig& config, std::vector<float> finalizedPredictions,
                     std::vector<float> tentativePredictions, bool isComplete);
    /// Restores a snapshot. Its speakers become new objects, but only if the configuration has
    /// `storeSegments` set. Throws std::invalid_argument if the snapshot has another number of slots.
    DiarizerTimeline(const DiarizerTimelineConfig& config, const Snapshot& snapshot);
    explicit DiarizerTimeline(const ConfiguredSnapshot& configured)
        : DiarizerTimeline(configured.config, configured.snapshot) {}

    const DiarizerTimelineConfig& config() const { return config_; }
    std::int64_t speakerCapacity() const { return config_.numSpeakers; }

    std::vector<float> finalizedPredictions() const; ///< the newest ones, up to `maxStoredFrames`
    std::vector<float> tentativePredictions() const;
    std::int64_t numFinalizedFrames() const;
    std::int64_t numTentativeFrames() const;
    std::int64_t numFrames() const;
    float finalizedDuration() const { return config_.frameDurationSeconds * float(numFinalizedFrames()); }
    float tentativeDuration() const { return config_.frameDurationSeconds * float(numTentativeFrames()); }
    float duration() const { return config_.frameDurationSeconds * float(numFrames()); }
    /// Return the probability that a speaker talks in a finalized or a tentative frame. Both count `frame`
    /// from the start of the stream, and return NaN if it isn't stored.
    float probability(std::int64_t speaker, std::int64_t frame) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame) const;
    Speakers speakers() const;
    bool hasSegments() const;

    /// Adds the model's output for the next chunk, and returns the segments that result. If the number of
    /// predictions is wrong, throws DiarizerTimelineError and changes nothing. This is also true of the next
    /// two functions.
    DiarizerTimelineUpdate addPredictions(std::vector<float> finalizedPredictions,
                                          std::vector<float> tentativePredictions);
    /// Like `addPredictions`, but advances the stream by the chunk's `finalizedFrameCount`, even if the chunk
    /// holds more or fewer predictions. Ignores its `startFrame`.
    DiarizerTimelineUpdate addChunk(DiarizerChunkResult chunk);
    /// Replaces everything with a whole recording. `isComplete` also ends the stream, like `finalize`.
    DiarizerTimelineUpdate rebuild(std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions, bool keepingSpeakers,
                                   bool isComplete);

    /// Ends the stream. Its tentative frames and segments become final, but the segments' `isFinalized` stays
    /// false. A later chunk is treated as if silence came before it.
    void finalize();
    /// Removes everything. With `keepingSpeakers`, the speakers stay, but lose their segments.
    void reset(bool keepingSpeakers);
    /// Like `reset`, but keeps only the speakers for which `isKept` returns true. `isKept` may use its
    /// speaker, but not the timeline.
    void resetKeeping(const std::function<bool(const DiarizerSpeaker&)>& isKept);

    Snapshot takeSnapshot() const;
    /// Returns to a snapshot. With `keepingSpeakers`, keeps all speakers added since then with their
    /// segments, and all new names. Speakers removed since then don't come back.
    void rollback(const Snapshot& snapshot, bool keepingSpeakers);

    /// Adds a speaker to a slot, or renames the speaker that is already there. By default, uses the first
    /// free slot. Returns null if the slot doesn't exist or none is free.
    std::shared_ptr<DiarizerSpeaker> upsertSpeaker(std::optional<std::string> name,
                                                   std::optional<std::int64_t> slot = {});
    /// Replaces the slot's speaker. If a segment is in progress, the new speaker gets it with
    /// `transferCurrentSegment`; otherwise, it is dropped.
    std::shared_ptr<DiarizerSpeaker> upsertSpeaker(std::shared_ptr<DiarizerSpeaker> speaker,
                                                   std::optional<std::int64_t> slot,
                                                   bool transferCurrentSegment);
    std::shared_ptr<DiarizerSpeaker> removeSpeaker(std::int64_t slot, bool clearCurrentSegment);

private:
    /// The state of a slot after the last finalized frame. Speech without a pause is called a run. A segment
    /// consists of one or more runs with short pauses in between. The latest run is counted separately
    /// ("unmerged") until it ends, because it may be too short to join the segment. INT64_MIN stands for no
    /// frame.
    struct SegmentScratch {
        bool speaking = false;   ///< a run is in progress
        bool hasSegment = false; ///< a segment is waiting for a run that may join it
        std::int64_t startFrame = INT64_MIN, endFrame = INT64_MIN;
        float activitySum = 0;
        std::int64_t activeFrameCount = 0;
        std::int64_t unmergedStartFrame = INT64_MIN; ///< first frame of the run in progress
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
    bool isEnded_ = false; ///< the stream has ended; the next chunk begins with new `scratches_`
};

} // namespace vantor
