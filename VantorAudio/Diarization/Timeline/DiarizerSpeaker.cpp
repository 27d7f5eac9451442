#include "VantorAudio/Diarization/Timeline/DiarizerSpeaker.h"

#include "Platform/System/Random.h"
#include "VantorAudio/Diarization/Timeline/DiarizerTimelineConfig.h"

#include <fmt/format.h>

#include <iterator>
#include <tuple>

namespace vantor {
namespace {

using Segments = DiarizerSpeaker::Segments;

float durationOf(const Segments& segments) {
    float seconds = 0;
    for (const DiarizerSegment& segment : segments) seconds += segment.duration();
    return seconds;
}

std::int64_t framesOf(const Segments& segments) {
    std::int64_t frames = 0;
    for (const DiarizerSegment& segment : segments) frames += segment.length();
    return frames;
}

std::optional<DiarizerSegment> takeLast(Segments& segments) {
    if (segments.empty()) return std::nullopt;
    DiarizerSegment last = std::move(segments.back());
    segments.pop_back();
    return last;
}

template<class Snapshot>
auto& listOfLast(Snapshot& now) {
    return now.tentativeSegments.empty() ? now.finalizedSegments : now.tentativeSegments;
}

} // namespace

DiarizerSegment::DiarizerSegment(std::int64_t speaker, std::int64_t start, std::int64_t end, bool finalized,
                                 float frameDurationSeconds, float meanActivity)
    : id(platform::uuid()),
      speakerIndex(speaker),
      startFrame(start),
      endFrame(end),
      isFinalized(finalized),
      activity(meanActivity),
      frameDurationSeconds_(frameDurationSeconds) {}

DiarizerSegment DiarizerSegment::ofTimes(std::int64_t speakerIndex, float startTime, float endTime,
                                         bool isFinalized, float frameDurationSeconds, float activity) {
    return {speakerIndex,
            framesIn(startTime, frameDurationSeconds),
            framesIn(endTime, frameDurationSeconds),
            isFinalized,
            frameDurationSeconds,
            activity};
}

std::string DiarizerSegment::speakerLabel() const { return fmt::format("Speaker {}", speakerIndex); }

void DiarizerSegment::absorb(const DiarizerSegment& other) {
    const auto own = float(length()), others = float(other.length()), total = own + others;
    activity = total > 0 ? (activity * own + other.activity * others) / total : 0;
    extendStart(other.startFrame);
    extendEnd(other.endFrame);
}

std::strong_ordering DiarizerSegment::operator<=>(const DiarizerSegment& other) const {
    return std::tie(startFrame, endFrame, speakerIndex) <=>
           std::tie(other.startFrame, other.endFrame, other.speakerIndex);
}

DiarizerSpeaker::DiarizerSpeaker(std::int64_t index, std::optional<std::string> name)
    : DiarizerSpeaker(platform::uuid(), index, std::move(name)) {}

DiarizerSpeaker::DiarizerSpeaker(std::string id, std::int64_t index, std::optional<std::string> name)
    : id_(std::move(id)), now_{std::move(name), index, {}, {}} {}

DiarizerSpeaker::DiarizerSpeaker(Snapshot snapshot) : id_(platform::uuid()), now_(std::move(snapshot)) {}

std::optional<std::string> DiarizerSpeaker::name() const {
    std::lock_guard lock(mutex_);
    return now_.name;
}

std::int64_t DiarizerSpeaker::index() const {
    std::lock_guard lock(mutex_);
    return now_.index;
}

std::string DiarizerSpeaker::description() const {
    std::lock_guard lock(mutex_);
    return now_.name ? *now_.name : fmt::format("Speaker {}", now_.index);
}

Segments DiarizerSpeaker::finalizedSegments() const {
    std::lock_guard lock(mutex_);
    return now_.finalizedSegments;
}

Segments DiarizerSpeaker::tentativeSegments() const {
    std::lock_guard lock(mutex_);
    return now_.tentativeSegments;
}

std::size_t DiarizerSpeaker::segmentCount() const {
    std::lock_guard lock(mutex_);
    return now_.finalizedSegments.size() + now_.tentativeSegments.size();
}

std::size_t DiarizerSpeaker::finalizedSegmentCount() const {
    std::lock_guard lock(mutex_);
    return now_.finalizedSegments.size();
}

std::size_t DiarizerSpeaker::tentativeSegmentCount() const {
    std::lock_guard lock(mutex_);
    return now_.tentativeSegments.size();
}

std::optional<DiarizerSegment> DiarizerSpeaker::lastSegment() const {
    std::lock_guard lock(mutex_);
    const Segments& segments = listOfLast(now_);
    return segments.empty() ? std::nullopt : std::optional(segments.back());
}

float DiarizerSpeaker::speechDuration() const {
    std::lock_guard lock(mutex_);
    return durationOf(now_.finalizedSegments) + durationOf(now_.tentativeSegments);
}

float DiarizerSpeaker::finalizedSpeechDuration() const {
    std::lock_guard lock(mutex_);
    return durationOf(now_.finalizedSegments);
}

float DiarizerSpeaker::tentativeSpeechDuration() const {
    std::lock_guard lock(mutex_);
    return durationOf(now_.tentativeSegments);
}

std::int64_t DiarizerSpeaker::numSpeechFrames() const {
    std::lock_guard lock(mutex_);
    return framesOf(now_.finalizedSegments) + framesOf(now_.tentativeSegments);
}

std::int64_t DiarizerSpeaker::numFinalizedSpeechFrames() const {
    std::lock_guard lock(mutex_);
    return framesOf(now_.finalizedSegments);
}

std::int64_t DiarizerSpeaker::numTentativeSpeechFrames() const {
    std::lock_guard lock(mutex_);
    return framesOf(now_.tentativeSegments);
}

void DiarizerSpeaker::rename(std::optional<std::string> name) {
    std::lock_guard lock(mutex_);
    now_.name = std::move(name);
}

void DiarizerSpeaker::reassign(std::int64_t slot) {
    std::lock_guard lock(mutex_);
    now_.index = slot;
}

void DiarizerSpeaker::setFinalizedSegments(Segments segments) {
    std::lock_guard lock(mutex_);
    now_.finalizedSegments = std::move(segments);
}

void DiarizerSpeaker::setTentativeSegments(Segments segments) {
    std::lock_guard lock(mutex_);
    now_.tentativeSegments = std::move(segments);
}

void DiarizerSpeaker::append(DiarizerSegment segment) {
    segment.isFinalized ? appendFinalized(std::move(segment)) : appendTentative(std::move(segment));
}

void DiarizerSpeaker::appendFinalized(DiarizerSegment segment) {
    std::lock_guard lock(mutex_);
    now_.finalizedSegments.push_back(std::move(segment));
}

void DiarizerSpeaker::appendTentative(DiarizerSegment segment) {
    std::lock_guard lock(mutex_);
    now_.tentativeSegments.push_back(std::move(segment));
}

void DiarizerSpeaker::finalize() {
    std::lock_guard lock(mutex_);
    std::move(now_.tentativeSegments.begin(), now_.tentativeSegments.end(),
              std::back_inserter(now_.finalizedSegments));
    now_.tentativeSegments.clear();
}

void DiarizerSpeaker::clearTentative(bool keepingCapacity) {
    std::lock_guard lock(mutex_);
    now_.tentativeSegments.clear();
    if (!keepingCapacity) now_.tentativeSegments.shrink_to_fit();
}

void DiarizerSpeaker::reset() {
    std::lock_guard lock(mutex_);
    now_.finalizedSegments.clear();
    now_.tentativeSegments.clear();
}

std::optional<DiarizerSegment> DiarizerSpeaker::popLast() {
    std::lock_guard lock(mutex_);
    return takeLast(listOfLast(now_));
}

std::optional<DiarizerSegment> DiarizerSpeaker::popLast(bool fromFinalized) {
    std::lock_guard lock(mutex_);
    return takeLast(fromFinalized ? now_.finalizedSegments : now_.tentativeSegments);
}

std::optional<DiarizerSegment>
DiarizerSpeaker::popLastIf(const std::function<bool(const DiarizerSegment&)>& predicate) {
    std::lock_guard lock(mutex_);
    Segments& segments = listOfLast(now_);
    return !segments.empty() && predicate(segments.back()) ? takeLast(segments) : std::nullopt;
}

DiarizerSpeaker::Snapshot DiarizerSpeaker::takeSnapshot() const {
    std::lock_guard lock(mutex_);
    return now_;
}

void DiarizerSpeaker::rollback(const Snapshot& snapshot, bool keepingName) {
    std::lock_guard lock(mutex_);
    std::optional<std::string> name = keepingName ? std::move(now_.name) : snapshot.name;
    now_ = snapshot;
    now_.name = std::move(name);
}

} // namespace vantor
