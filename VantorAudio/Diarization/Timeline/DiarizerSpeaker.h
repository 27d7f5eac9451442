#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace vantor {

/// One stretch of speech by one speaker. It lasts from `startFrame` up to, but not including, `endFrame`.
/// Padding can make it start before the recording.
class DiarizerSegment {
public:
    /// Creates a segment from times in seconds, rounded to whole frames. Throws std::invalid_argument for a
    /// time that has no frame, such as infinity.
    static DiarizerSegment ofTimes(std::int64_t speakerIndex, float startTime, float endTime,
                                   bool isFinalized, float frameDurationSeconds, float activity = 0);
    DiarizerSegment(std::int64_t speakerIndex, std::int64_t startFrame, std::int64_t endFrame,
                    bool isFinalized, float frameDurationSeconds, float activity = 0);

    std::string id;            ///< a new UUID for each segment
    std::int64_t speakerIndex; ///< the speaker's slot: their column in the model's output
    std::int64_t startFrame;
    std::int64_t endFrame;
    bool isFinalized; ///< whether the segment was final when it was found; isn't updated later
    float activity;   ///< mean probability of speech or, with DiarizerActivityType::logits, mean logit

    float frameDurationSeconds() const { return frameDurationSeconds_; }
    std::int64_t length() const { return endFrame - startFrame; }
    float startTime() const { return frameDurationSeconds_ * float(startFrame); }
    float endTime() const { return frameDurationSeconds_ * float(endFrame); }
    float duration() const { return frameDurationSeconds_ * float(length()); }
    std::string speakerLabel() const;

    /// Returns whether the segments overlap or touch.
    bool overlaps(const DiarizerSegment& other) const {
        return endFrame >= other.startFrame && other.endFrame >= startFrame;
    }
    /// Extends this segment to cover the other one. Its activity becomes their mean, weighted by length.
    void absorb(const DiarizerSegment& other);
    void extendEnd(std::int64_t frame) { endFrame = std::max(endFrame, frame); }
    void extendStart(std::int64_t frame) { startFrame = std::min(startFrame, frame); }

    /// Compares only `startFrame`, `endFrame` and `speakerIndex`, in this order.
    bool operator==(const DiarizerSegment& other) const { return (*this <=> other) == 0; }
    std::strong_ordering operator<=>(const DiarizerSegment& other) const;

private:
    float frameDurationSeconds_;
};

/// One speaker of a recording, with the segments found so far. Thread-safe; each call is atomic.
class DiarizerSpeaker {
public:
    using Segments = std::vector<DiarizerSegment>;
    struct Snapshot {
        std::optional<std::string> name;
        std::int64_t index = 0;
        Segments finalizedSegments, tentativeSegments;
    };

    explicit DiarizerSpeaker(std::int64_t index, std::optional<std::string> name = {});
    DiarizerSpeaker(std::string id, std::int64_t index, std::optional<std::string> name);
    explicit DiarizerSpeaker(Snapshot snapshot);

    const std::string& id() const { return id_; }
    std::optional<std::string> name() const { return get(&Snapshot::name); }
    /// Returns the speaker's slot, which is their column in the model's output.
    std::int64_t index() const { return get(&Snapshot::index); }
    std::string description() const; ///< the name, or a default such as "Speaker 2"
    Segments finalizedSegments() const { return get(&Snapshot::finalizedSegments); }
    /// Returns the segments that the next chunk may still change.
    Segments tentativeSegments() const { return get(&Snapshot::tentativeSegments); }
    /// Returns the last tentative segment, or the last finalized one if there is none.
    std::optional<DiarizerSegment> lastSegment() const;

    bool hasSegments() const { return segmentCount() > 0; }
    std::size_t segmentCount() const { return speech(all).segments; }
    std::size_t finalizedSegmentCount() const { return speech(finalized).segments; }
    std::size_t tentativeSegmentCount() const { return speech(tentative).segments; }
    float speechDuration() const { return speech(all).seconds; }
    float finalizedSpeechDuration() const { return speech(finalized).seconds; }
    float tentativeSpeechDuration() const { return speech(tentative).seconds; }
    std::int64_t numSpeechFrames() const { return speech(all).frames; }
    std::int64_t numFinalizedSpeechFrames() const { return speech(finalized).frames; }
    std::int64_t numTentativeSpeechFrames() const { return speech(tentative).frames; }

    void rename(std::optional<std::string> name) { set(&Snapshot::name, std::move(name)); }
    void reassign(std::int64_t slot) { set(&Snapshot::index, slot); } ///< moves the speaker to another slot
    void setFinalizedSegments(Segments list) { set(&Snapshot::finalizedSegments, std::move(list)); }
    void setTentativeSegments(Segments list) { set(&Snapshot::tentativeSegments, std::move(list)); }
    /// Appends to the finalized or the tentative segments, according to `isFinalized`.
    void append(const DiarizerSegment& segment) { append(segment, segment.isFinalized); }
    void appendFinalized(const DiarizerSegment& segment) { append(segment, true); }
    void appendTentative(const DiarizerSegment& segment) { append(segment, false); }
    /// Moves the tentative segments to the finalized ones. Doesn't change their `isFinalized`, which tells
    /// whether a segment was already final when it was found.
    void finalize();
    void clearTentative(bool keepingCapacity = true);
    void reset(); ///< removes all segments

    /// Removes and returns `lastSegment`.
    std::optional<DiarizerSegment> popLast() {
        return popLastIf([](const DiarizerSegment&) { return true; });
    }
    std::optional<DiarizerSegment> popLast(bool fromFinalized);
    std::optional<DiarizerSegment> popLastFinalized() { return popLast(true); }
    std::optional<DiarizerSegment> popLastTentative() { return popLast(false); }
    /// Like `popLast`, but only if the predicate returns true. The speaker is locked meanwhile, so the
    /// predicate must not use it.
    std::optional<DiarizerSegment> popLastIf(const std::function<bool(const DiarizerSegment&)>& predicate);

    Snapshot takeSnapshot() const;
    void rollback(const Snapshot& snapshot, bool keepingName);

private:
    template<class Value>
    Value get(Value Snapshot::*field) const {
        std::lock_guard lock(mutex_);
        return state_.*field;
    }
    template<class Value>
    void set(Value Snapshot::*field, Value value) {
        std::lock_guard lock(mutex_);
        state_.*field = std::move(value);
    }
    void append(const DiarizerSegment& segment, bool toFinalized);

    struct Speech {
        std::size_t segments = 0;
        float seconds = 0;
        std::int64_t frames = 0;
    };
    enum Lists { finalized = 1, tentative = 2, all = finalized | tentative }; ///< a bit mask
    Speech speech(Lists lists) const;

    const std::string id_;
    mutable std::mutex mutex_;
    Snapshot state_;
};

} // namespace vantor
