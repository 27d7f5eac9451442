#include "VantorAudio/Diarization/Timeline/DiarizerSpeaker.h"

#include "Platform/System/Random.h"
#include "VantorAudio/Diarization/Timeline/DiarizerTimelineConfig.h"

#include <fmt/format.h>

#include <iterator>
#include <tuple>

namespace vantor {
namespace {

using Segments = DiarizerSpeaker::Segments;

std::optional<DiarizerSegment> takeLast(Segments& segments) {
    if (segments.empty()) return std::nullopt;
    DiarizerSegment last = std::move(segments.back());
    segments.pop_back();
    return last;
}

template<class Snapshot>
auto& listWithLastSegment(Snapshot& state) {
    return state.tentativeSegments.empty() ? state.finalizedSegments : state.tentativeSegments;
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
    : id_(std::move(id)), state_{std::move(name), index, {}, {}} {}

DiarizerSpeaker::DiarizerSpeaker(Snapshot snapshot) : id_(platform::uuid()), state_(std::move(snapshot)) {}

std::string DiarizerSpeaker::description() const {
    std::lock_guard lock(mutex_);
    return state_.name ? *state_.name : fmt::format("Speaker {}", state_.index);
}

std::optional<DiarizerSegment> DiarizerSpeaker::lastSegment() const {
    std::lock_guard lock(mutex_);
    const Segments& segments = listWithLastSegment(state_);
    return segments.empty() ? std::nullopt : std::optional(segments.back());
}

DiarizerSpeaker::Speech DiarizerSpeaker::speech(Lists lists) const {
    std::lock_guard lock(mutex_);
    Speech speech;
    const auto add = [&](const Segments& segments) {
        speech.segments += segments.size();
        for (const DiarizerSegment& segment : segments) {
            speech.seconds += segment.duration();
            speech.frames += segment.length();
        }
    };
    if (lists & finalized) add(state_.finalizedSegments);
    if (lists & tentative) add(state_.tentativeSegments);
    return speech;
}

void DiarizerSpeaker::append(const DiarizerSegment& segment, bool toFinalized) {
    std::lock_guard lock(mutex_);
    (toFinalized ? state_.finalizedSegments : state_.tentativeSegments).push_back(segment);
}

void DiarizerSpeaker::finalize() {
    std::lock_guard lock(mutex_);
    std::move(state_.tentativeSegments.begin(), state_.tentativeSegments.end(),
              std::back_inserter(state_.finalizedSegments));
    state_.tentativeSegments.clear();
}

void DiarizerSpeaker::clearTentative(bool keepingCapacity) {
    std::lock_guard lock(mutex_);
    state_.tentativeSegments.clear();
    if (!keepingCapacity) state_.tentativeSegments.shrink_to_fit();
}

void DiarizerSpeaker::reset() {
    std::lock_guard lock(mutex_);
    state_.finalizedSegments.clear();
    state_.tentativeSegments.clear();
}

std::optional<DiarizerSegment> DiarizerSpeaker::popLast(bool fromFinalized) {
    std::lock_guard lock(mutex_);
    return takeLast(fromFinalized ? state_.finalizedSegments : state_.tentativeSegments);
}

std::optional<DiarizerSegment>
DiarizerSpeaker::popLastIf(const std::function<bool(const DiarizerSegment&)>& predicate) {
    std::lock_guard lock(mutex_);
    Segments& segments = listWithLastSegment(state_);
    return !segments.empty() && predicate(segments.back()) ? takeLast(segments) : std::nullopt;
}

DiarizerSpeaker::Snapshot DiarizerSpeaker::takeSnapshot() const {
    std::lock_guard lock(mutex_);
    return state_;
}

void DiarizerSpeaker::rollback(const Snapshot& snapshot, bool keepingName) {
    std::lock_guard lock(mutex_);
    std::optional<std::string> name = keepingName ? std::move(state_.name) : snapshot.name;
    state_ = snapshot;
    state_.name = std::move(name);
}

} // namespace vantor
