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

/// A model's output for one chunk: for each frame, one probability per speaker. A speaker's column in this
/// output is called their slot. Finalized frames never change; the next chunk replaces tentative ones.
struct DiarizerChunkResult {
    std::int64_t startFrame = 0; ///< position of the first finalized frame in the stream
    std::vector<float> finalizedPredictions;
    std::int64_t finalizedFrameCount = 0;
    std::vector<float> tentativePredictions; ///< for the frames after the finalized ones
    std::int64_t tentativeFrameCount = 0;

    std::int64_t tentativeStartFrame() const { return startFrame + finalizedFrameCount; }
    /// Returns the probability that a speaker talks, or 0 if there is no such frame. `frame` counts from the
    /// first finalized frame or, in the second function, from the first tentative one.
    float probability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame, std::int64_t numSpeakers) const;
};

/// The segments that a chunk added, sorted by speaker, then by time.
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
    /// The speakers by their slots, which are their columns in the model's output.
    using Speakers = std::map<std::int64_t, std::shared_ptr<DiarizerSpeaker>>;
    /// The complete state, except for the configuration.
    class Snapshot {
        friend DiarizerTimeline;
        std::map<std::int64_t, DiarizerSpeaker::Snapshot> speakers;
        std::vector<float> finalizedPredictions, tentativePredictions;
        std::int64_t numFinalizedFrames = 0;
        std::vector<SegmentScratch> scratches; ///< each speaker's unfinished segment, by slot
        bool isEnded = false;
    };

    struct ConfiguredSnapshot {
        DiarizerTimelineConfig config;
        Snapshot snapshot;
    };

    /// Throws std::invalid_argument if there are no speakers or the frame duration is invalid.
    explicit DiarizerTimeline(const DiarizerTimelineConfig& config);
    /// Creates the timeline of a whole recording. `isComplete` ends the stream, like `finalize`.
    DiarizerTimeline(const DiarizerTimelineConfig& config, std::vector<float> finalizedPredictions,
                     std::vector<float> tentativePredictions, bool isComplete);
    /// Creates a timeline from a snapshot, with copies of its speakers unless `storeSegments` is false.
    /// Throws std::invalid_argument if the snapshot is for another number of speakers.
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
    /// Returns the probability that a speaker talks in a finalized frame, or NaN if it isn't stored. Frames
    /// count from the start of the stream. The second function does the same for tentative frames.
    float probability(std::int64_t speaker, std::int64_t frame) const;
    float tentativeProbability(std::int64_t speaker, std::int64_t frame) const;
    Speakers speakers() const;
    bool hasSegments() const;

    /// Adds the model's output for the next chunk, and returns the resulting segments. If predictions don't
    /// fill whole frames, throws DiarizerTimelineError and changes nothing, as `addChunk` and `rebuild` do.
    DiarizerTimelineUpdate addPredictions(std::vector<float> finalizedPredictions,
                                          std::vector<float> tentativePredictions);
    /// Like `addPredictions`, but relies on the chunk's `finalizedFrameCount` to advance the stream. Ignores
    /// the chunk's `startFrame`.
    DiarizerTimelineUpdate addChunk(DiarizerChunkResult chunk);
    /// Starts over with the model's output for a whole recording. With `keepingSpeakers`, the speakers stay,
    /// but lose their old segments. `isComplete` ends the stream, like `finalize`.
    DiarizerTimelineUpdate rebuild(std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions, bool keepingSpeakers,
                                   bool isComplete);

    /// Ends the stream. Its tentative frames and segments become final. Chunks can still be added: they are
    /// treated as if silence came before them.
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
    /// Puts a speaker into a slot, in place of the one who is there. `transferCurrentSegment` tells what
    /// happens to a segment that is still in progress: the new speaker gets it, or else it isn't continued.
    std::shared_ptr<DiarizerSpeaker> upsertSpeaker(std::shared_ptr<DiarizerSpeaker> speaker,
                                                   std::optional<std::int64_t> slot,
                                                   bool transferCurrentSegment);
    /// Removes and returns the slot's speaker. `clearCurrentSegment` also ends a segment in progress.
    std::shared_ptr<DiarizerSpeaker> removeSpeaker(std::int64_t slot, bool clearCurrentSegment);

private:
    /// A speaker's unfinished segment, as it was at the last finalized frame. Later speech may continue it. A
    /// segment consists of one or more runs of speech with short pauses in between. The latest run is counted
    /// separately ("unmerged") until it ends, because short runs are dropped. INT64_MIN stands for no frame.
    struct SegmentScratch {
        bool speaking = false;   ///< a run is in progress
        bool hasSegment = false; ///< set only between two runs: the next one may continue the segment
        std::int64_t startFrame = INT64_MIN, endFrame = INT64_MIN;
        float activitySum = 0;
        std::int64_t activeFrameCount = 0;
        std::int64_t unmergedStartFrame = INT64_MIN; ///< first frame of the run in progress
        float unmergedActivitySum = 0;
        std::int64_t unmergedActiveFrameCount = 0;
    };
    class Segmentation;

    // The caller of these functions has locked `mutex_`.
    void verifyPredictionCounts(std::span<const float> finalized, std::span<const float> tentative) const;
    DiarizerTimelineUpdate segment(DiarizerChunkResult chunk);
    DiarizerTimelineUpdate segment(std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions);
    std::vector<DiarizerSegment> updateSegments(std::span<const float> predictions, bool isFinalized);
    void finalizeWhileLocked();
    void resetWhileLocked();
    void trimPredictions();
    std::optional<std::int64_t> chooseSlot(std::optional<std::int64_t> wantedSlot) const;
    float storedValue(std::span<const float> values, std::int64_t speaker, std::int64_t frame) const;

    const DiarizerTimelineConfig config_;
    mutable std::mutex mutex_; ///< always locked before the mutex of a speaker
    Speakers speakers_;
    std::vector<float> finalizedPredictions_, tentativePredictions_;
    std::int64_t finalizedCursorFrame_ = 0;          ///< one past the last finalized frame
    std::vector<SegmentScratch> unfinishedSegments_; ///< one per speaker, by slot
    bool isEnded_ = false; ///< the stream has ended, so that a later chunk doesn't continue its segments
};

} // namespace vantor
