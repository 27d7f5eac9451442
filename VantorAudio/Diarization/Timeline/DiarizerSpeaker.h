#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// One stretch of speech in a speaker's slot, in frames of the model: from `startFrame` up to, but without,
/// `endFrame`. A start can lie before the recording's.
class DiarizerSegment {
public:
    /// Throws std::invalid_argument for a time that is no frame.
    static DiarizerSegment ofTimes(std::int64_t speakerIndex, float startTime, float endTime,
                                   bool isFinalized, float frameDurationSeconds, float activity = 0);
    DiarizerSegment(std::int64_t speakerIndex, std::int64_t startFrame, std::int64_t endFrame,
                    bool isFinalized, float frameDurationSeconds, float activity = 0);

    std::string id; ///< a fresh UUID for each segment made
    std::int64_t speakerIndex;
    std::int64_t startFrame;
    std::int64_t endFrame;
    bool isFinalized; ///< made of frames that don't change any more
    float activity;   ///< mean over the frames of speech

    float frameDurationSeconds() const { return frameDurationSeconds_; }
    std::int64_t length() const { return endFrame - startFrame; }
    float startTime() const { return frameDurationSeconds_ * float(startFrame); }
    float endTime() const { return frameDurationSeconds_ * float(endFrame); }
    float duration() const { return frameDurationSeconds_ * float(length()); }
    std::string speakerLabel() const;

    /// Also when they only touch.
    bool overlaps(const DiarizerSegment& other) const {
        return endFrame >= other.startFrame && other.endFrame >= startFrame;
    }
    /// Covers both from now on.
    void absorb(const DiarizerSegment& other);
    void extendEnd(std::int64_t frame) { endFrame = std::max(endFrame, frame); }
    void extendStart(std::int64_t frame) { startFrame = std::min(startFrame, frame); }

    /// By start, end and slot alone.
    bool operator==(const DiarizerSegment& other) const { return (*this <=> other) == 0; }
    std::strong_ordering operator<=>(const DiarizerSegment& other) const;

private:
    float frameDurationSeconds_;
};

/// The speaker of one slot, with the segments found so far. Any thread; each call is one step, and none calls
/// out but `popLastIf`.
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
    std::optional<std::string> name() const;
    std::int64_t index() const;
    std::string description() const; ///< the name, or "Speaker 2"
    Segments finalizedSegments() const;
    Segments tentativeSegments() const; ///< what the next chunk may change

    bool hasSegments() const { return segmentCount() > 0; }
    std::size_t segmentCount() const;
    std::size_t finalizedSegmentCount() const;
    std::size_t tentativeSegmentCount() const;
    /// The last tentative one, else the last finalized one.
    std::optional<DiarizerSegment> lastSegment() const;

    float speechDuration() const; ///< seconds
    float finalizedSpeechDuration() const;
    float tentativeSpeechDuration() const;
    std::int64_t numSpeechFrames() const;
    std::int64_t numFinalizedSpeechFrames() const;
    std::int64_t numTentativeSpeechFrames() const;

    void rename(std::optional<std::string> name);
    void reassign(std::int64_t slot);
    void setFinalizedSegments(Segments segments);
    void setTentativeSegments(Segments segments);
    /// To the list that `isFinalized` names.
    void append(DiarizerSegment segment);
    void appendFinalized(DiarizerSegment segment);
    void appendTentative(DiarizerSegment segment);
    /// Moves the tentative segments, as they are, behind the finalized ones.
    void finalize();
    void clearTentative(bool keepingCapacity = true);
    void reset(); ///< removes all segments

    std::optional<DiarizerSegment> popLast(); ///< `lastSegment`
    std::optional<DiarizerSegment> popLast(bool fromFinalized);
    std::optional<DiarizerSegment> popLastFinalized() { return popLast(true); }
    std::optional<DiarizerSegment> popLastTentative() { return popLast(false); }
    /// `popLast`, if the predicate agrees. It must not use this speaker.
    std::optional<DiarizerSegment> popLastIf(const std::function<bool(const DiarizerSegment&)>& predicate);

    Snapshot takeSnapshot() const;
    void rollback(const Snapshot& snapshot, bool keepingName);

private:
    const std::string id_;
    mutable std::mutex mutex_;
    Snapshot now_;
};

} // namespace vantor
